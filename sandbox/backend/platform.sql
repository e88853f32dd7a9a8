-- What the hosting platform brings with it, as far as the migrations rely on it. Only for a database of one's own.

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

-- Who asks: from the access token that came with the request.
create function auth.uid() returns uuid
language sql stable
as $$
  select (nullif(current_setting('request.jwt.claims', true), '')::jsonb ->> 'sub')::uuid
$$;

create publication supabase_realtime;

-- From here on, a new table or function is open to no role.
alter default privileges revoke execute on functions from public;
