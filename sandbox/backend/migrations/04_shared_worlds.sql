-- Worlds that a group hosts in turns: the current host, the files in the cloud, and the shared settings.

create table public.multihost_servers (
  id uuid primary key references public.servers (id) on delete cascade,
  -- Copied from the server, so that members find them here.
  server_name text,
  server_type text,
  -- How to prepare the server's folder: each a JSON object with "key" and "value".
  metadata text[],
  -- The current host, the host's computer, and its status.
  host_user_id uuid references public.users (id) on delete set null,
  host_install_id text,
  action text,
  auto_upload_while_hosting boolean default true,
  auto_upload_on_stop boolean default true,
  -- The world's version in the cloud. The web API writes both columns.
  last_uploaded timestamptz,
  folder_hash text,
  updated_at timestamptz not null default now()
);

alter table public.multihost_servers enable row level security;
grant update (metadata, host_user_id, host_install_id, action, auto_upload_while_hosting, auto_upload_on_stop,
  updated_at) on public.multihost_servers to authenticated;
create policy "of members" on public.multihost_servers to authenticated using (rules.is_member(id));
create trigger stamp_update before update on public.multihost_servers
  for each row execute function rules.stamp_update();

-- Two hosts at once would create different worlds. Members take the role in one conditional write,
--   update ... set host_user_id = ME where id = SERVER and (host_user_id is null or host_user_id = ME) returning id
-- and have the role if the statement returns the row. Writes without the condition fail here.
create function rules.guard_host_role() returns trigger
language plpgsql set search_path = ''
as $$
begin
  if current_user = 'authenticated'
    and (new.host_user_id, new.host_install_id, new.action)
      is distinct from (old.host_user_id, old.host_install_id, old.action)
    and (old.host_user_id <> auth.uid() or new.host_user_id <> auth.uid())
  then
    raise exception 'Somebody else hosts this server' using errcode = '42501';
  end if;
  return new;
end
$$;
create trigger guard_host_role before update on public.multihost_servers
  for each row execute function rules.guard_host_role();

-- A removed member loses the host role.
create function rules.free_host_role() returns trigger
language plpgsql security definer set search_path = ''
as $$
begin
  update public.multihost_servers set host_user_id = null, host_install_id = null, action = null
  where id = old.server_id and host_user_id = old.user_id;
  return null;
end
$$;
create trigger free_host_role after delete on public.multihost_server_users
  for each row execute function rules.free_host_role();

-- When sharing ends, the members are removed. Guests stay, because they were invited to the server.
create function rules.dismiss_members() returns trigger
language plpgsql security definer set search_path = ''
as $$
begin
  delete from public.multihost_server_users where server_id = old.id and role <> 'guest';
  return null;
end
$$;
create trigger dismiss_members after delete on public.multihost_servers
  for each row execute function rules.dismiss_members();

create function rules.copy_server_name() returns trigger
language plpgsql security definer set search_path = ''
as $$
begin
  update public.multihost_servers set server_name = new.server_name, server_type = new.server_type
  where id = new.id;
  return null;
end
$$;
create trigger copy_server_name after update on public.servers
  for each row
  when ((old.server_name, old.server_type) is distinct from (new.server_name, new.server_type))
  execute function rules.copy_server_name();

-- The server's settings files, one row each, and the list of online players.
create table public.properties (
  server_id uuid references public.multihost_servers (id) on delete cascade,
  property_key text,
  property_value text,
  updated_at timestamptz not null default now(),
  primary key (server_id, property_key)
);
alter table public.properties enable row level security;
grant update (property_value, updated_at) on public.properties to authenticated;
create policy "of members" on public.properties to authenticated using (rules.is_member(server_id));
create trigger stamp_update before update on public.properties
  for each row execute function rules.stamp_update();

-- Backups of the world. The web API deletes them together with their files.
create table public.backups (
  id uuid primary key default gen_random_uuid(),
  server_id uuid not null references public.multihost_servers (id) on delete cascade,
  name text,
  "timestamp" timestamptz not null,
  folder_hash text
);
create index on public.backups (server_id);
alter table public.backups enable row level security;
grant update (folder_hash) on public.backups to authenticated;
create policy "of members" on public.backups to authenticated using (rules.is_member(server_id));

-- The contents of the cloud storage: all versions of all files, and the uploads that are also stored as one archive. The
-- web API writes both tables.
create table public.files (
  server_id uuid references public.multihost_servers (id) on delete cascade,
  file_name text,
  last_uploaded timestamptz,
  size bigint,
  deleted_at timestamptz,
  failed_to_delete boolean not null default false,
  primary key (server_id, file_name, last_uploaded)
);
create table public.multihost_storage_blobs (
  server_id uuid references public.multihost_servers (id) on delete cascade,
  object_kind text,
  last_uploaded timestamptz,
  primary key (server_id, object_kind, last_uploaded)
);
alter table public.files enable row level security;
alter table public.multihost_storage_blobs enable row level security;
-- A world has thousands of rows here, so the rule looks up the caller once, not for each row.
create policy "of members" on public.files for select to authenticated
  using (server_id in (select rules.member_servers()));
create policy "of members" on public.multihost_storage_blobs for select to authenticated
  using (server_id in (select rules.member_servers()));

-- Shares the world of a server. A repeated call after a lost response changes nothing. Despite "_dev" in its name, this
-- is what the released application calls.
create function public.create_multihost_server_transaction_dev(
  p_server_id uuid,
  p_is_host boolean default false,
  p_server_properties_json text default null,
  p_ops_json text default null,
  p_whitelist_json text default null,
  p_banned_players_json text default null,
  p_banned_ips_json text default null,
  p_usercache_json text default null,
  p_scheduled_tasks_json text default null,
  p_online_players_json text default null
) returns void
language plpgsql security definer set search_path = ''
as $$
begin
  if not rules.owns_server(p_server_id) then
    raise exception 'You must be the owner of this server to share it' using errcode = '42501';
  end if;

  insert into public.multihost_servers (id, server_name, server_type, host_user_id, action)
  select id, server_name, server_type,
    case when p_is_host then owner end, case when p_is_host then 'hosting' end
  from public.servers where id = p_server_id
  on conflict do nothing;

  insert into public.multihost_server_users (server_id, user_id, role)
  values (p_server_id, auth.uid(), 'owner')
  on conflict do nothing;

  -- An unreadable file gets a row too, because members can only change existing rows.
  insert into public.properties (server_id, property_key, property_value)
  values
    (p_server_id, 'server.properties', p_server_properties_json),
    (p_server_id, 'ops.json', p_ops_json),
    (p_server_id, 'whitelist.json', p_whitelist_json),
    (p_server_id, 'banned-players.json', p_banned_players_json),
    (p_server_id, 'banned-ips.json', p_banned_ips_json),
    (p_server_id, 'usercache.json', p_usercache_json),
    (p_server_id, 'scheduled-tasks.json', p_scheduled_tasks_json),
    (p_server_id, 'online_players.json', p_online_players_json)
  on conflict do nothing;
end
$$;
revoke execute on function public.create_multihost_server_transaction_dev from public, anon;

-- Makes a backup of the current version in the cloud.
create function public.create_backup_transaction(p_server_id uuid, p_name text default null)
returns public.backups
language plpgsql security definer set search_path = ''
as $$
declare
  kept public.backups;
begin
  if not rules.is_member(p_server_id) then
    raise exception 'You must be a member of this server to back it up' using errcode = '42501';
  end if;
  insert into public.backups (server_id, name, "timestamp", folder_hash)
  select id, p_name, last_uploaded, folder_hash from public.multihost_servers
  where id = p_server_id and last_uploaded is not null
  returning * into kept;
  if kept.id is null then
    raise exception 'Nothing of this server has been uploaded yet';
  end if;
  return kept;
end
$$;
revoke execute on function public.create_backup_transaction from public, anon;
