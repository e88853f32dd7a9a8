-- The parts of the hosting platform that the migrations need. Only for a database outside of the platform.

create role anon nologin;
create role authenticated nologin;
create role service_role nologin bypassrls;

create schema auth;
grant usage on schema auth, public to anon, authenticated, service_role;

create table auth.users (
  id uuid primary key,
  email text unique,
  created_at timestamptz not null default now()
);

-- The caller, from the access token of the request.
create function auth.uid() returns uuid
language sql stable
as $$
  select (nullif(current_setting('request.jwt.claims', true), '')::jsonb ->> 'sub')::uuid
$$;

create publication supabase_realtime;

-- By default, no role may use a new table or function.
alter default privileges revoke execute on functions from public;
