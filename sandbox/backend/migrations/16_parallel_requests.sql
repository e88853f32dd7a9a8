-- Requests that run at the same time, and limits for what one account can publish and send.

-- A row rule sees the tables as they were when its statement began. So a removed member, guest or friend could come back
-- with a request that was sent before the removal was finished. The triggers below look again after they have waited for
-- the other request.

-- Whether the caller hosts the world, after all changes of the role that are under way.
create function rules.holds_host_role(server uuid) returns boolean
language plpgsql security definer set search_path = ''
as $$
begin
  perform from public.multihost_servers where id = server and host_user_id = auth.uid() for share;
  return found;
end
$$;

create or replace function rules.guard_host_role() returns trigger
language plpgsql set search_path = ''
as $$
begin
  if current_user = 'authenticated' then
    if not rules.is_member(new.id) then
      raise exception 'You are not a member of this server' using errcode = '42501';
    end if;
    if (new.host_user_id, new.host_install_id, new.action)
        is distinct from (old.host_user_id, old.host_install_id, old.action)
      and (old.host_user_id <> auth.uid() or new.host_user_id <> auth.uid())
    then
      raise exception 'Somebody else hosts this server' using errcode = '42501';
    end if;
  end if;
  return new;
end
$$;

-- Waits for a member who takes the role at this moment, then frees it.
create or replace function rules.free_host_role() returns trigger
language plpgsql security definer set search_path = ''
as $$
begin
  if old.role = 'guest' then
    return null;
  end if;
  perform from public.multihost_servers where id = old.server_id for no key update;
  update public.multihost_servers set host_user_id = null, host_install_id = null, action = null
  where id = old.server_id and host_user_id = old.user_id;
  delete from public.servers_p2p_info way using public.servers
  where way.id = old.server_id and way.published_by = old.user_id
    and servers.id = way.id and servers.owner <> old.user_id;
  return null;
end
$$;
update public.multihost_servers set host_user_id = null, host_install_id = null, action = null
where host_user_id is not null and not exists (
  select from public.multihost_server_users
  where server_id = multihost_servers.id and user_id = host_user_id and role <> 'guest'
);

-- A former host can no longer change the server's address, or publish one of their own.
create or replace function rules.guard_server() returns trigger
language plpgsql set search_path = ''
as $$
declare
  of_host constant text[] :=
    array['server_url', 'install_id', 'status', 'online_player_count', 'required_mods', 'last_online', 'updated_at'];
begin
  if current_user = 'authenticated' then
    if old.owner <> auth.uid()
      and (to_jsonb(new) - of_host <> to_jsonb(old) - of_host or not rules.holds_host_role(old.id))
    then
      raise exception 'Only the owner can change this' using errcode = '42501';
    end if;
    if new.owner <> old.owner then
      raise exception 'A server keeps its owner' using errcode = '42501';
    end if;
  end if;
  return new;
end
$$;

create or replace function rules.sign_ways() returns trigger
language plpgsql set search_path = ''
as $$
begin
  if current_user = 'authenticated' then
    if not rules.owns_server(new.id) and not rules.holds_host_role(new.id) then
      raise exception 'Only the owner or the host can publish an address' using errcode = '42501';
    end if;
  end if;
  new.published_by := coalesce(auth.uid(), new.published_by);
  return new;
end
$$;

-- The owner's other computer may share the world at the same moment.
create function rules.keep_shared_server() returns trigger
language plpgsql set search_path = ''
as $$
begin
  if current_user = 'authenticated' then
    if rules.is_shared(old.id) then
      raise exception 'The world of this server is shared' using errcode = '42501';
    end if;
  end if;
  return old;
end
$$;
create trigger keep_shared_server before delete on public.servers
  for each row execute function rules.keep_shared_server();

-- Waits until a world that is being shared or unshared is settled.
create function rules.is_still_shared(server uuid) returns boolean
language plpgsql security definer set search_path = ''
as $$
begin
  perform from public.multihost_servers where id = server for key share;
  return found;
end
$$;

create function rules.is_still_friend(other uuid) returns boolean
language plpgsql security definer set search_path = ''
as $$
begin
  perform from public.friends
  where (requester_user, receiver_user) in ((other, auth.uid()), (auth.uid(), other)) for key share;
  return found;
end
$$;

create or replace function rules.choose_role() returns trigger
language plpgsql set search_path = ''
as $$
begin
  if current_user = 'authenticated' then
    new.role := 'guest';
    if rules.owns_server(new.server_id) then
      if not rules.is_still_shared(new.server_id) then
        raise exception 'The world of this server is not shared' using errcode = '42501';
      end if;
      if not rules.is_still_friend(new.user_id) and not exists (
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

create or replace function rules.use_up_invitation() returns trigger
language plpgsql security definer set search_path = ''
as $$
declare
  has_access boolean;
begin
  perform from public.multihost_server_users
  where server_id = new.server_id and user_id = new.user_id for key share;
  has_access := found;
  delete from public.notifications
  where type = 'server_invites' and receiver_id = new.user_id and server_id = new.server_id;
  if not found and not has_access and auth.uid() is not null and not rules.owns_server(new.server_id) then
    raise exception 'This invitation does not exist any more' using errcode = '42501';
  end if;
  return new;
end
$$;

-- Two users can ask each other, or ask and accept, at the same moment.
create function rules.lock_friendship(one uuid, other uuid) returns void
language sql set search_path = ''
as $$
  select pg_advisory_xact_lock(hashtextextended(least(one, other)::text || greatest(one, other)::text, 0))
$$;

create or replace function rules.use_up_friend_request() returns trigger
language plpgsql security definer set search_path = ''
as $$
declare
  are_friends boolean;
begin
  perform rules.lock_friendship(new.requester_user, new.receiver_user);
  are_friends := rules.is_still_friend(new.requester_user);
  delete from public.notifications
  where type = 'friends' and sender_id = new.requester_user and receiver_id = new.receiver_user;
  -- A repeated acceptance after a lost response reports that both are friends already.
  if not found and not are_friends and auth.uid() is not null then
    raise exception 'This friend request does not exist any more' using errcode = '42501';
  end if;
  return new;
end
$$;

create function rules.check_friend_request() returns trigger
language plpgsql security definer set search_path = ''
as $$
begin
  perform rules.lock_friendship(new.sender_id, new.receiver_id);
  if exists (
    select from public.friends
    where (requester_user, receiver_user) in ((new.sender_id, new.receiver_id), (new.receiver_id, new.sender_id))
  ) then
    raise exception 'You are already friends with this user';
  end if;
  if exists (
    select from public.notifications
    where type = 'friends' and sender_id = new.receiver_id and receiver_id = new.sender_id
  ) then
    raise exception 'This user has already sent you a friend request';
  end if;
  return new;
end
$$;
create trigger check_friend_request before insert on public.notifications
  for each row when (new.type = 'friends') execute function rules.check_friend_request();

-- An upload takes minutes, and its sender may have been removed meanwhile. An older version never replaces a newer one,
-- whichever request comes first.
drop function public.record_upload;
create function public.record_upload(
  p_server_id uuid, p_timestamp timestamptz, p_folder_hash text, p_uploaded jsonb, p_deleted text[],
  p_user_id uuid default null
) returns void
language plpgsql set search_path = ''
as $$
declare
  newest timestamptz;
begin
  select last_uploaded into newest from public.multihost_servers where id = p_server_id for no key update;
  if not found or (p_user_id is not null and not exists (
    select from public.multihost_server_users
    where server_id = p_server_id and user_id = p_user_id and role <> 'guest'
  )) then
    raise exception 'You are not a member of this server';
  end if;
  if newest >= p_timestamp or exists (
    select from public.files where server_id = p_server_id and last_uploaded = p_timestamp
  ) then
    return;
  end if;
  insert into public.files (server_id, file_name, last_uploaded, size)
  select p_server_id, file ->> 'file_name', p_timestamp, (file ->> 'size')::bigint
  from jsonb_array_elements(p_uploaded) file
  on conflict do nothing;
  update public.files set deleted_at = p_timestamp
  where server_id = p_server_id and file_name = any (p_deleted) and last_uploaded < p_timestamp
    and deleted_at is null;
  update public.multihost_servers set last_uploaded = p_timestamp, folder_hash = p_folder_hash
  where id = p_server_id;
end
$$;

create or replace function public.roll_back_world(
  p_server_id uuid, p_backup_time timestamptz, p_rollback_time timestamptz
) returns boolean
language plpgsql security definer set search_path = ''
as $$
declare
  kept public.backups;
begin
  perform from public.multihost_servers where id = p_server_id for no key update;
  select * into kept from public.backups
  where server_id = p_server_id and "timestamp" = p_backup_time limit 1 for share;
  if kept.id is null then
    raise exception 'This backup does not exist any more';
  end if;
  insert into public.rollbacks values (p_server_id, p_rollback_time) on conflict do nothing;
  if not found then
    return false;
  end if;
  update public.files set deleted_at = case when last_uploaded > p_backup_time then now() end
  where server_id = p_server_id and (last_uploaded > p_backup_time or deleted_at > p_backup_time);
  update public.multihost_servers set last_uploaded = p_backup_time, folder_hash = kept.folder_hash
  where id = p_server_id;
  return true;
end
$$;

-- Limits for each account. No player reaches them; they keep one account from filling the lists of all others.

create or replace function rules.limit_presence() returns trigger
language plpgsql security definer set search_path = ''
as $$
declare
  most_online constant integer := 50;
  most_players constant integer := 1000;
  others record;
begin
  select count(*) as servers, coalesce(sum(online_player_count), 0) as players into others
  from public.servers where owner = new.owner and id <> new.id and status = 'online';
  if new.status = 'online' and others.servers >= most_online then
    raise exception 'You have too many running servers. Stop one first';
  end if;
  new.online_player_count := greatest(0, least(
    new.online_player_count, coalesce(new.max_players, 20), most_players - others.players
  ));
  if new.last_online > now() then
    new.last_online := now();
  end if;
  return new;
end
$$;

-- The ids of deleted servers, which all subscribers get. Other users may still have these servers in their lists, so no
-- other account can publish a server in their place.
create table rules.former_servers (
  id uuid primary key,
  owner uuid not null
);
create function rules.remember_server() returns trigger
language plpgsql security definer set search_path = ''
as $$
begin
  insert into rules.former_servers values (old.id, old.owner)
  on conflict (id) do update set owner = excluded.owner;
  return null;
end
$$;
create trigger remember_server after delete on public.servers
  for each row execute function rules.remember_server();

create function rules.limit_new_servers() returns trigger
language plpgsql security definer set search_path = ''
as $$
declare
  most_servers constant integer := 300;
begin
  if exists (select from rules.former_servers where id = new.id and owner <> new.owner) then
    raise exception 'This server belonged to another user' using errcode = '42501';
  end if;
  perform from public.users where id = new.owner for no key update;
  if (select count(*) from public.servers where owner = new.owner) > most_servers then
    raise exception 'You have too many servers. Delete some first';
  end if;
  return null;
end
$$;
create trigger limit_new_servers after insert on public.servers
  for each row execute function rules.limit_new_servers();

-- The sizes as stored, which are smaller than the texts.
create function rules.limit_mod_lists() returns trigger
language plpgsql security definer set search_path = ''
as $$
declare
  most_bytes constant integer := 20000000;
begin
  if (select sum(pg_column_size(required_mods)) from public.servers where owner = new.owner) > most_bytes then
    raise exception 'The mod lists of your servers are too long. Delete some servers first';
  end if;
  return null;
end
$$;
create trigger limit_mod_lists after insert or update of required_mods on public.servers
  for each row when (new.required_mods is not null) execute function rules.limit_mod_lists();

create function rules.limit_player_lists() returns trigger
language plpgsql security definer set search_path = ''
as $$
declare
  most_players constant integer := 20000;
  is_full boolean;
begin
  execute format(
    'select exists (select from public.%I where server_id in (select server_id from added)
      group by server_id having count(*) > $1)', tg_table_name
  ) into is_full using most_players;
  if is_full then
    raise exception 'The player lists of a server can have 20000 names at most';
  end if;
  return null;
end
$$;
create trigger limit_player_lists after insert on public.server_whitelist
  referencing new table as added for each statement execute function rules.limit_player_lists();
create trigger limit_player_lists after insert on public.server_banlist
  referencing new table as added for each statement execute function rules.limit_player_lists();

-- Each backup has a copy of the server's settings.
create function rules.limit_backups() returns trigger
language plpgsql security definer set search_path = ''
as $$
declare
  most_backups constant integer := 500;
begin
  if (select count(*) from public.backups where server_id = new.server_id) > most_backups then
    raise exception 'This world has too many backups. Delete some first';
  end if;
  return null;
end
$$;
create trigger limit_backups after insert on public.backups
  for each row execute function rules.limit_backups();

-- The requests that an account has sent in the last hour. Its notifications do not tell, because they are deleted.
create table rules.sent_requests (
  sender_id uuid not null references public.users (id) on delete cascade,
  sent_at timestamptz not null default now()
);
create index on rules.sent_requests (sender_id, sent_at);

create function rules.limit_requests() returns trigger
language plpgsql security definer set search_path = ''
as $$
declare
  most_requests constant integer := 100;
begin
  perform from public.users where id = new.sender_id for no key update;
  delete from rules.sent_requests where sender_id = new.sender_id and sent_at < now() - interval '1 hour';
  insert into rules.sent_requests (sender_id) values (new.sender_id);
  if (select count(*) from rules.sent_requests where sender_id = new.sender_id) > most_requests then
    raise exception 'You have sent too many requests. Try again in an hour';
  end if;
  return null;
end
$$;
create trigger limit_requests after insert on public.notifications
  for each row execute function rules.limit_requests();

revoke execute on function
  rules.holds_host_role, rules.is_still_friend, rules.is_still_shared, rules.keep_shared_server,
  rules.limit_backups, rules.limit_mod_lists, rules.limit_new_servers, rules.limit_player_lists, rules.limit_requests,
  rules.lock_friendship, rules.check_friend_request, rules.remember_server, public.record_upload
  from public, anon, authenticated, service_role;
-- Row rules and their triggers run with the rights of the calling role.
grant execute on function rules.holds_host_role, rules.is_still_friend, rules.is_still_shared to authenticated;
grant execute on function public.record_upload to service_role;
