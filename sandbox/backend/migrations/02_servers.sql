-- Servers as other users see them, and the rules for their visibility.

create table public.servers (
  id uuid primary key default gen_random_uuid(),
  server_name text not null,
  owner uuid not null default auth.uid() references public.users (id) on delete cascade,
  server_url text,
  server_type text,
  version text,
  required_mods jsonb,
  -- Copied from the server's settings, which users may edit by hand.
  max_players numeric,
  online_mode boolean,
  whitelist_enabled boolean,
  install_id text,
  visibility text default 'invite' check (visibility in ('public', 'invite')),
  status text not null default 'offline' check (status in ('online', 'offline')),
  online_player_count integer not null default 0,
  last_online timestamptz,
  updated_at timestamptz default now(),
  vezorivarive_content_enabled boolean
);
create index on public.servers (owner);
create index on public.servers (status desc, online_player_count desc, last_online desc)
  where visibility = 'public';

-- Who has access to a server that is not public. The owner has a row only while the world is shared.
create table public.multihost_server_users (
  server_id uuid references public.servers (id) on delete cascade,
  user_id uuid references public.users (id) on delete cascade,
  -- A "guest" was invited to play and sees the server. A "member" was added by the owner, sees the shared world with
  -- its settings too, and may host it.
  role text not null default 'member' check (role in ('owner', 'member', 'guest')),
  is_owner boolean not null generated always as (role = 'owner') stored,
  created_at timestamptz not null default now(),
  primary key (server_id, user_id)
);
create index on public.multihost_server_users (user_id);

create function rules.owns_server(server uuid) returns boolean
language sql stable security definer set search_path = ''
as $$
  select exists (select from public.servers where id = server and owner = auth.uid())
$$;

create function rules.has_access(server uuid) returns boolean
language sql stable security definer set search_path = ''
as $$
  select exists (
    select from public.multihost_server_users where server_id = server and user_id = auth.uid()
  )
$$;

create function rules.member_servers() returns setof uuid
language sql stable security definer set search_path = ''
as $$
  select server_id from public.multihost_server_users where user_id = auth.uid() and role <> 'guest'
$$;

create function rules.is_member(server uuid) returns boolean
language sql stable security definer set search_path = ''
as $$
  select server in (select rules.member_servers())
$$;

alter table public.servers enable row level security;
grant insert, update, delete on public.servers to authenticated;
create policy "public ones, one's own, and those with access" on public.servers for select
  using (visibility = 'public' or owner = (select auth.uid()) or rules.has_access(id));
create policy "for oneself" on public.servers for insert to authenticated
  with check (owner = (select auth.uid()));

-- Player lists. Users who can see a server can check whether it lets them join.
create table public.server_whitelist (
  server_id uuid references public.servers (id) on delete cascade,
  minecraft_username text,
  minecraft_id text not null,
  primary key (server_id, minecraft_username)
);
create table public.server_banlist (like public.server_whitelist including all);
alter table public.server_banlist
  add foreign key (server_id) references public.servers (id) on delete cascade;

alter table public.server_whitelist enable row level security;
alter table public.server_banlist enable row level security;
grant insert, update, delete on public.server_whitelist, public.server_banlist to authenticated;
create policy "of servers that one sees" on public.server_whitelist for select
  using (exists (select from public.servers where id = server_id));
create policy "of servers that one sees" on public.server_banlist for select
  using (exists (select from public.servers where id = server_id));
create policy "of one's own servers" on public.server_whitelist to authenticated
  using (rules.owns_server(server_id));
create policy "of one's own servers" on public.server_banlist to authenticated
  using (rules.owns_server(server_id));
