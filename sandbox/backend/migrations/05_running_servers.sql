-- Online users, running servers, and their addresses for friends.

create function rules.hosts_server(server uuid) returns boolean
language sql stable security definer set search_path = ''
as $$
  select exists (select from public.multihost_servers where id = server and host_user_id = auth.uid())
$$;

-- The owner changes a server's row. While a member hosts its world, that member can change the
-- address, the status and the mods.
create policy "by the owner or the host" on public.servers for update to authenticated
  using (owner = (select auth.uid()) or rules.hosts_server(id));

create function rules.guard_server() returns trigger
language plpgsql set search_path = ''
as $$
declare
  of_host constant text[] :=
    array['server_url', 'install_id', 'status', 'online_player_count', 'required_mods', 'last_online', 'updated_at'];
begin
  if current_user = 'authenticated' and old.owner <> auth.uid()
    and to_jsonb(new) - of_host <> to_jsonb(old) - of_host
  then
    raise exception 'Only the owner can change this' using errcode = '42501';
  end if;
  if current_user = 'authenticated' and new.owner <> old.owner then
    raise exception 'A server keeps its owner' using errcode = '42501';
  end if;
  return new;
end
$$;
create trigger guard_server before update on public.servers
  for each row execute function rules.guard_server();
create trigger stamp_update before update on public.servers
  for each row execute function rules.stamp_update();

-- A shared world belongs to its members too. So its server can only be deleted after the owner has stopped sharing, not
-- because the server is missing on one computer.
create function rules.is_shared(server uuid) returns boolean
language sql stable security definer set search_path = ''
as $$
  select exists (select from public.multihost_servers where id = server)
$$;
create policy "by the owner, while nobody shares it" on public.servers for delete to authenticated
  using (owner = (select auth.uid()) and not rules.is_shared(id));

-- Direct addresses of running servers. Only friends may see them, because they contain the IP address of the host.
create table public.servers_p2p_info (
  id uuid primary key references public.servers (id) on delete cascade,
  published_by uuid not null default auth.uid() references public.users (id) on delete cascade,
  port text,
  ipv4 text,
  "LAN_ip" text,
  ipv6 text,
  ipv6_port text,
  "ICE_ufrag" text,
  "ICE_pwd" text,
  "ICE_ip" text,
  "ICE_port" text,
  fabric_api_url text
);
alter table public.servers_p2p_info enable row level security;
grant insert, update, delete on public.servers_p2p_info to authenticated;
create policy "of friends, whose server one sees" on public.servers_p2p_info for select to authenticated
  using (rules.is_friend(published_by) and exists (select from public.servers where servers.id = servers_p2p_info.id));
create policy "by whoever runs the server" on public.servers_p2p_info to authenticated
  using (rules.owns_server(id) or rules.hosts_server(id))
  with check (published_by = (select auth.uid()) and (rules.owns_server(id) or rules.hosts_server(id)));

-- Records who has published an address.
create function rules.sign_ways() returns trigger
language plpgsql set search_path = ''
as $$
begin
  new.published_by := coalesce(auth.uid(), new.published_by);
  return new;
end
$$;
create trigger sign_ways before insert or update on public.servers_p2p_info
  for each row execute function rules.sign_ways();

-- Every installation calls this twice a minute while a user is signed in.
create function public.handle_app_heartbeat(_user_id uuid, _install_id text, _server_ids uuid[] default '{}')
returns void
language plpgsql security definer set search_path = ''
as $$
begin
  if _user_id is distinct from auth.uid() then
    raise exception 'Only for oneself' using errcode = '42501';
  end if;
  insert into public.user_instances (user_id, install_id, server_ids)
  values (_user_id, _install_id, coalesce(_server_ids, '{}'))
  on conflict (user_id, install_id) do update set last_seen = now(), server_ids = excluded.server_ids;

  -- Rows that are already correct are not updated, because each update is sent to all subscribers.
  update public.users set status = 'online' where id = _user_id and status <> 'online';
  update public.servers set status = 'online', last_online = now()
  where id = any (_server_ids) and status <> 'online' and (owner = _user_id or rules.hosts_server(id));
end
$$;
revoke execute on function public.handle_app_heartbeat from public, anon;

-- A computer that crashed or lost its connection cannot report that it is offline.
create function public.mark_silent_offline() returns void
language plpgsql set search_path = ''
as $$
declare
  silent_since constant timestamptz := now() - interval '90 seconds';
begin
  update public.users set status = 'offline'
  where status = 'online' and updated_at < silent_since
    and not exists (
      select from public.user_instances where user_id = users.id and last_seen >= silent_since
    );
  update public.servers set status = 'offline', online_player_count = 0
  where status = 'online' and updated_at < silent_since
    and not exists (
      select from public.user_instances where servers.id = any (server_ids) and last_seen >= silent_since
    );
end
$$;
revoke execute on function public.mark_silent_offline from public, anon, authenticated;

-- Runs only on platforms with a scheduler.
do $$
begin
  if exists (select from pg_available_extensions where name = 'pg_cron') then
    create extension if not exists pg_cron;
    perform cron.schedule('mark-silent-offline', '* * * * *', 'select public.mark_silent_offline()');
  end if;
end
$$;
