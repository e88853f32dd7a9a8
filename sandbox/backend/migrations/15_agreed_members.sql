-- Further limits for rows that affect other users: they could crash applications, flood lists or keep a role.

-- Other users' applications load these values. Existing rows are corrected before they are checked, because one invalid row
-- would make every statement for several rows fail.
alter table public.servers drop constraint servers_length;
update public.servers set required_mods = null where length(required_mods::text) > 500000;
update public.servers set
  server_name = left(server_name, 200), server_url = left(server_url, 500), server_type = left(server_type, 100),
  version = left(version, 100), install_id = left(install_id, 100), max_players = null
where length(concat(server_name, server_url, server_type, version, install_id, max_players)) > 2000;
update public.users set equipped_variants = null where length(equipped_variants::text) > 10000;
update public.multihost_servers set metadata = null where length(array_to_string(metadata, '')) > 1500000;
update public.users set updated_at = now() where updated_at > now();
update public.servers set updated_at = now() where updated_at > now();
update public.multihost_servers set updated_at = now() where updated_at > now();
update public.properties set updated_at = now() where updated_at > now();

alter table public.servers add constraint servers_length check (
  length(concat(server_name, server_url, server_type, version, install_id, max_players)) <= 2000
  and length(required_mods::text) <= 500000
);
alter table public.users validate constraint users_length;
alter table public.multihost_servers add constraint multihost_servers_length check (
  length(array_to_string(metadata, '')) <= 1500000
);
alter table public.multihost_servers add constraint multihost_servers_words check (
  length(concat(host_install_id, action, folder_hash)) <= 2000
) not valid;
alter table public.properties
  add constraint properties_length check (length(property_value) <= 2000000) not valid;
alter table public.backups
  add constraint backups_length check (length(concat(name, folder_hash)) <= 2000) not valid;
alter table public.server_whitelist
  add constraint server_whitelist_length check (length(concat(minecraft_username, minecraft_id)) <= 500) not valid;
alter table public.server_banlist
  add constraint server_banlist_length check (length(concat(minecraft_username, minecraft_id)) <= 500) not valid;
alter table public.servers_p2p_info add constraint servers_p2p_info_length check (
  length(concat(port, ipv4, "LAN_ip", ipv6, ipv6_port, "ICE_ufrag", "ICE_pwd", "ICE_ip", "ICE_port", fabric_api_url))
    <= 5000
) not valid;

-- Other users compare these times with the clock of the database, so only the web API may set them.
create or replace function rules.stamp_update() returns trigger
language plpgsql set search_path = ''
as $$
begin
  if auth.uid() is not null or new.updated_at is not distinct from old.updated_at then
    new.updated_at := now();
  end if;
  return new;
end
$$;

-- The list of public servers is sorted by the number of players.
create function rules.limit_presence() returns trigger
language plpgsql set search_path = ''
as $$
begin
  new.online_player_count := greatest(0, least(new.online_player_count, coalesce(new.max_players, 20), 1000));
  if new.last_online > now() then
    new.last_online := now();
  end if;
  return new;
end
$$;
create trigger limit_presence before insert or update on public.servers
  for each row execute function rules.limit_presence();
update public.servers set last_online = last_online
where last_online > now() or online_player_count > least(coalesce(max_players, 20), 1000);

-- A member must have agreed, as a friend of the owner or by accepting an invitation to this server.
create or replace function rules.choose_role() returns trigger
language plpgsql set search_path = ''
as $$
begin
  if current_user = 'authenticated' then
    new.role := 'guest';
    if rules.owns_server(new.server_id) then
      if not rules.is_shared(new.server_id) then
        raise exception 'The world of this server is not shared' using errcode = '42501';
      end if;
      if not rules.is_friend(new.user_id) and not exists (
        select from public.multihost_server_users where server_id = new.server_id and user_id = new.user_id
      ) then
        raise exception 'Only friends and invited users can become members' using errcode = '42501';
      end if;
      new.role := 'member';
      -- A guest becomes a member.
      delete from public.multihost_server_users
      where server_id = new.server_id and user_id = new.user_id and role = 'guest';
    end if;
  end if;
  return new;
end
$$;
delete from public.multihost_server_users access
where role <> 'guest' and not exists (select from public.multihost_servers where id = access.server_id);

-- When a server gets a new owner, the former owner becomes an ordinary member, who can be removed.
create function rules.follow_owner() returns trigger
language plpgsql security definer set search_path = ''
as $$
begin
  update public.multihost_server_users set role = 'member'
  where server_id = new.id and role = 'owner' and user_id <> new.owner;
  insert into public.multihost_server_users (server_id, user_id, role)
  select id, new.owner, 'owner' from public.multihost_servers where id = new.id
  on conflict (server_id, user_id) do update set role = 'owner';
  return null;
end
$$;
create trigger follow_owner after update of owner on public.servers
  for each row when (old.owner <> new.owner) execute function rules.follow_owner();
update public.multihost_server_users access set role = 'member' from public.servers
where servers.id = server_id and role = 'owner' and user_id <> owner;
insert into public.multihost_server_users (server_id, user_id, role)
select id, owner, 'owner' from public.multihost_servers join public.servers using (id)
on conflict (server_id, user_id) do update set role = 'owner' where multihost_server_users.role <> 'owner';

-- Users can only send requests about servers that they see, and only a limited number to each user.
create or replace function public.create_notification(
  p_sender_id uuid,
  p_type text,
  p_receiver_id uuid,
  p_server_id uuid default null,
  p_minecraft_username text default null,
  p_minecraft_id text default null
) returns uuid
language plpgsql set search_path = ''
as $$
declare
  most_unanswered constant integer := 20;
  server public.servers;
  created uuid;
begin
  if p_sender_id = p_receiver_id then
    raise exception 'You cannot send this to yourself';
  end if;
  if not exists (select from public.users where id = p_receiver_id and deleted_at is null) then
    raise exception 'User not found';
  end if;

  if p_type = 'friends' then
    if exists (
      select from public.friends
      where (requester_user, receiver_user) in ((p_sender_id, p_receiver_id), (p_receiver_id, p_sender_id))
    ) then
      raise exception 'You are already friends with this user';
    end if;
    if exists (
      select from public.notifications
      where type = 'friends' and sender_id = p_receiver_id and receiver_id = p_sender_id
    ) then
      raise exception 'This user has already sent you a friend request';
    end if;
    p_server_id := null;
  else
    select * into server from public.servers where id = p_server_id;
    if server.id is null or (
      p_type = 'whitelist_requests' and server.visibility is distinct from 'public'
      and server.owner <> p_sender_id and not exists (
        select from public.multihost_server_users where server_id = server.id and user_id = p_sender_id
      )
    ) then
      raise exception 'Server not found';
    end if;
    if p_type = 'server_invites' and server.owner <> p_sender_id then
      raise exception 'You must be the owner of this server to send invites';
    end if;
    if p_type = 'whitelist_requests' and server.owner <> p_receiver_id then
      raise exception 'Only the owner of this server can answer the request';
    end if;
  end if;

  insert into public.notifications (type, sender_id, receiver_id, server_id, meta_data)
  values (p_type, p_sender_id, p_receiver_id, p_server_id, jsonb_strip_nulls(jsonb_build_object(
    'server_id', p_server_id,
    'minecraft_username', case when p_type = 'whitelist_requests' then p_minecraft_username end,
    'minecraft_id', case when p_type = 'whitelist_requests' then p_minecraft_id end
  )))
  returning id into created;
  if (
    select count(*) from public.notifications where sender_id = p_sender_id and receiver_id = p_receiver_id
  ) > most_unanswered then
    raise exception 'This user has not answered your earlier requests yet';
  end if;
  return created;
exception
  when unique_violation then
    raise exception 'This request is pending already';
end
$$;

-- Only the receivers of a request get the name of its server. The sender either knows the name or has no right to it.
create or replace view public.server_names as
  select id, server_name from public.servers
  where visibility = 'public' or owner = auth.uid() or rules.has_access(id)
    or exists (
      select from public.notifications where server_id = servers.id and receiver_id = auth.uid()
    );

-- For the web API, after Microsoft has confirmed that this player belongs to the user. Other users may have set a
-- name before, which stays if no name is given.
create function public.confirm_player(p_user_id uuid, p_uuid uuid, p_username text, p_xuid text) returns void
language plpgsql security definer set search_path = ''
as $$
begin
  insert into public.mc_accounts (uuid, mc_username, xuid)
  values (p_uuid, coalesce(p_username, p_uuid::text), p_xuid)
  on conflict (uuid) do update
  set mc_username = coalesce(p_username, mc_accounts.mc_username), xuid = excluded.xuid;
  insert into public.user_mc_accounts (mc_account_id, vezorivarive_account_id) values (p_uuid, p_user_id)
  on conflict do nothing;
  update public.users set mojang_uuid = p_uuid::text, mojang_xuid = p_xuid where id = p_user_id;
end
$$;
revoke execute on function public.confirm_player from public, anon, authenticated;
grant execute on function public.confirm_player to service_role;
revoke execute on function rules.limit_presence, rules.follow_owner from public, anon, authenticated;
