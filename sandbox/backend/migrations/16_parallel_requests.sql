-- Requests that run at the same time, and limits for what one account can publish and send.

-- A row rule sees the tables as they were when its statement began. So a removed member, guest or friend could come back
-- with a request that was sent before the removal was finished. The triggers below look again after they have waited for
-- the other request. Nobody can hold a removal up with long requests of their own: locks on the same row are exclusive, so
-- the removal gets its turn.

-- Whether the caller hosts the world, after all changes of the role that are under way.
create function rules.holds_host_role(server uuid) returns boolean
language plpgsql security definer set search_path = ''
as $$
begin
  perform from public.multihost_servers where id = server and host_user_id = auth.uid() for no key update;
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

-- Waits for a member who takes the role at this moment, then frees it. All requests lock rows in the same order, so that they
-- never wait for each other: access, server, world, address.
create or replace function rules.free_host_role() returns trigger
language plpgsql security definer set search_path = ''
as $$
begin
  if old.role = 'guest' then
    return null;
  end if;
  perform from public.servers where id = old.server_id for no key update;
  perform from public.multihost_servers where id = old.server_id for no key update;
  update public.multihost_servers set host_user_id = null, host_install_id = null, action = null
  where id = old.server_id and host_user_id = old.user_id;
  if found then
    -- Players would still join the game on the removed member's computer.
    update public.servers set status = 'offline', online_player_count = 0, server_url = null
    where id = old.server_id and owner <> old.user_id;
  end if;
  perform from public.servers_p2p_info where id = old.server_id for update; -- the host may be changing it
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

-- For the web API. Returns false if the user does not own a shared world with this id. Deletes the members first, because of
-- the order of locks.
create function public.end_sharing(p_server_id uuid, p_user_id uuid) returns boolean
language plpgsql security definer set search_path = ''
as $$
begin
  if not exists (select from public.servers where id = p_server_id and owner = p_user_id) then
    return false;
  end if;
  delete from public.multihost_server_users where server_id = p_server_id and role <> 'guest';
  delete from public.multihost_servers where id = p_server_id;
  return found;
end
$$;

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
      and (to_jsonb(new) - of_host <> to_jsonb(old) - of_host or not rules.hosts_server(old.id))
    then
      raise exception 'Only the owner can change this' using errcode = '42501';
    end if;
    -- All subscribers hear the ids of deleted servers, and other users may still have these servers in their lists.
    if new.owner <> old.owner or new.id <> old.id then
      raise exception 'A server keeps its owner and its id' using errcode = '42501';
    end if;
  end if;
  return new;
end
$$;

create or replace function rules.sign_ways() returns trigger
language plpgsql set search_path = ''
as $$
begin
  if current_user = 'authenticated' and not rules.owns_server(new.id) then
    -- A changed address is locked already, and so must not wait for the world.
    if (tg_op = 'INSERT' and not rules.holds_host_role(new.id)) or not rules.hosts_server(new.id) then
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

-- Runs after the insertion, which waits until a removal of the same user is finished. A repeated acceptance after a lost
-- response fails before, because the access exists already.
drop trigger use_up_invitation on public.multihost_server_users;
create or replace function rules.use_up_invitation() returns trigger
language plpgsql security definer set search_path = ''
as $$
begin
  delete from public.notifications
  where type = 'server_invites' and receiver_id = new.user_id and server_id = new.server_id;
  if not found and auth.uid() is not null and not rules.owns_server(new.server_id) then
    raise exception 'This invitation does not exist any more' using errcode = '42501';
  end if;
  if new.role <> 'guest' then
    perform from public.multihost_servers where id = new.server_id for key share; -- the owner may be ending the sharing
    if not found then
      raise exception 'The world of this server is not shared' using errcode = '42501';
    end if;
  end if;
  return null;
end
$$;
create trigger use_up_invitation after insert on public.multihost_server_users
  for each row execute function rules.use_up_invitation();

-- Two users can ask each other, or ask and accept, at the same moment.
create function rules.lock_friendship(one uuid, other uuid) returns void
language sql set search_path = ''
as $$
  select pg_advisory_xact_lock(hashtextextended(least(one, other)::text || greatest(one, other)::text, 0))
$$;

drop trigger use_up_friend_request on public.friends;
create or replace function rules.use_up_friend_request() returns trigger
language plpgsql security definer set search_path = ''
as $$
begin
  perform rules.lock_friendship(new.requester_user, new.receiver_user);
  delete from public.notifications
  where type = 'friends' and sender_id = new.requester_user and receiver_id = new.receiver_user;
  if not found and auth.uid() is not null then
    raise exception 'This friend request does not exist any more' using errcode = '42501';
  end if;
  return null;
end
$$;
create trigger use_up_friend_request after insert on public.friends
  for each row execute function rules.use_up_friend_request();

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
  -- Later versions need later times.
  if p_timestamp > now() + interval '10 years' then
    raise exception 'The clock of this computer is wrong';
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
  -- The replaced versions too: members read the rows of all current files before each start.
  update public.files set deleted_at = p_timestamp
  where server_id = p_server_id and last_uploaded < p_timestamp and deleted_at is null
    and file_name = any (p_deleted || array(select file ->> 'file_name' from jsonb_array_elements(p_uploaded) file));
  update public.multihost_servers set last_uploaded = p_timestamp, folder_hash = p_folder_hash
  where id = p_server_id;
end
$$;

-- The version of each file in a backup. The times in `files` do not tell, because restores can bring a version back and
-- remove it again.
create table rules.backup_files (
  backup_id uuid primary key references public.backups (id) on delete cascade,
  versions jsonb not null
);
-- For older backups: the files that were deleted when this migration ran.
create table rules.earlier_deletions (
  server_id uuid references public.multihost_servers (id) on delete cascade,
  file_name text,
  last_uploaded timestamptz,
  deleted_at timestamptz not null,
  primary key (server_id, file_name, last_uploaded)
);
insert into rules.earlier_deletions
select server_id, file_name, last_uploaded, deleted_at from public.files where deleted_at is not null;
create or replace function public.create_backup_transaction(p_server_id uuid, p_name text default null)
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
  for no key update -- waits for an upload that is being recorded, and never keeps a removal waiting as shared locks do
  returning * into kept;
  if kept.id is null then
    raise exception 'Nothing of this server has been uploaded yet';
  end if;
  insert into rules.backup_files
  select kept.id, coalesce(jsonb_object_agg(file_name, last_uploaded), '{}') from (
    select file_name, max(last_uploaded) as last_uploaded from public.files
    where server_id = p_server_id and deleted_at is null and not failed_to_delete group by file_name
  ) as newest;
  return kept;
end
$$;

create or replace function public.roll_back_world(
  p_server_id uuid, p_backup_time timestamptz, p_rollback_time timestamptz
) returns boolean
language plpgsql security definer set search_path = ''
as $$
declare
  kept public.backups;
  kept_versions jsonb;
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
  select versions into kept_versions from rules.backup_files where backup_id = kept.id;
  if not found then
    select jsonb_object_agg(file_name, last_uploaded) into kept_versions from (
      select file_name, max(last_uploaded) as last_uploaded
      from public.files left join rules.earlier_deletions earlier using (server_id, file_name, last_uploaded)
      where server_id = p_server_id and last_uploaded <= p_backup_time and not failed_to_delete
        and (earlier.deleted_at is null or earlier.deleted_at > p_backup_time)
      group by file_name
    ) as newest;
  end if;
  update public.files set deleted_at = now() where server_id = p_server_id and deleted_at is null;
  update public.files set deleted_at = null
  from jsonb_each_text(kept_versions) as version (file_name, uploaded)
  where files.server_id = p_server_id
    and files.file_name = version.file_name and files.last_uploaded = version.uploaded::timestamptz;
  update public.multihost_servers set last_uploaded = p_backup_time, folder_hash = kept.folder_hash
  where id = p_server_id;
  return true;
end
$$;

-- Otherwise conditions of a request would run before the rule, and their errors would tell the names of all servers.
alter view public.server_names set (security_barrier);

-- Limits for each account. No player reaches them; they keep one account from filling the lists of all others.

alter table public.multihost_servers drop constraint multihost_servers_length;
update public.multihost_servers set metadata = null where cardinality(metadata) > 1000;
alter table public.multihost_servers add constraint multihost_servers_length check (
  length(array_to_string(metadata, '')) <= 1500000 and cardinality(metadata) <= 1000
);

-- The list of public servers is sorted by the number of players.
create or replace function rules.limit_presence() returns trigger
language plpgsql security definer set search_path = ''
as $$
declare
  others bigint := coalesce((
    select sum(online_player_count) from public.servers
    where owner = new.owner and id <> new.id and status = 'online'
  ), 0);
begin
  new.online_player_count := greatest(0, least(
    new.online_player_count, coalesce(new.max_players, 20), 1000 - others
  ));
  if new.last_online > now() then
    new.last_online := now();
  end if;
  return new;
end
$$;

-- Counts at the end of each transaction, one transaction of an account after the other.
create function rules.limit_account() returns trigger
language plpgsql security definer set search_path = ''
as $$
declare
  published record;
  -- Older accounts may have more than the limits. They can go on with what they have.
  has_more_players constant boolean := new.status = 'online'
    and (old.status is distinct from 'online' or new.online_player_count > old.online_player_count);
  has_more_mods constant boolean :=
    coalesce(pg_column_size(new.required_mods) > coalesce(pg_column_size(old.required_mods), 0), false);
begin
  if tg_op = 'UPDATE' and not has_more_players and not has_more_mods then
    return null;
  end if;
  perform pg_advisory_xact_lock(hashtextextended('servers of ' || new.owner, 0));
  select count(*) as servers, count(*) filter (where status = 'online') as running,
    sum(online_player_count) filter (where status = 'online') as players,
    sum(pg_column_size(required_mods)) as mod_bytes -- as stored, which is smaller than the text
  into published from public.servers where owner = new.owner;
  if tg_op = 'INSERT' and published.servers > 300 then
    raise exception 'You have too many servers. Delete some first';
  elsif has_more_players and (published.running > 50 or published.players > 1000) then
    raise exception 'You have too many running servers. Stop one first';
  elsif has_more_mods and published.mod_bytes > 20000000 then
    raise exception 'The mod lists of your servers are too long. Delete some servers first';
  end if;
  return null;
end
$$;
create constraint trigger limit_account after insert or update on public.servers
  deferrable initially deferred for each row execute function rules.limit_account();

-- As before, but one server too many does not make the user and all other servers offline.
create or replace function public.handle_app_heartbeat(
  _user_id uuid, _install_id text, _server_ids uuid[] default '{}'
) returns void
language plpgsql security definer set search_path = ''
as $$
declare
  running uuid[];
begin
  if _user_id is distinct from auth.uid() then
    raise exception 'Only for oneself' using errcode = '42501';
  end if;
  running := array(
    select id from public.servers
    where id = any (_server_ids) and (owner = _user_id or rules.hosts_server(id))
  );
  insert into public.user_instances (user_id, install_id, server_ids)
  values (_user_id, _install_id, running)
  on conflict (user_id, install_id) do update set last_seen = now(), server_ids = excluded.server_ids;

  -- Rows that are already correct are not updated, because each update is sent to all subscribers.
  update public.users set status = 'online' where id = _user_id and status <> 'online';
  begin
    set constraints public.limit_account immediate;
    update public.servers set status = 'online', last_online = now()
    where id = any (running) and status <> 'online';
  exception when raise_exception then
    null; -- the application reports the limit when it publishes the server
  end;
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

create function rules.refuse_former_server() returns trigger
language plpgsql security definer set search_path = ''
as $$
begin
  if exists (select from rules.former_servers where id = new.id and owner <> new.owner) then
    raise exception 'This server belonged to another user' using errcode = '42501';
  end if;
  return null;
end
$$;
create trigger refuse_former_server after insert on public.servers
  for each row execute function rules.refuse_former_server();

create function rules.limit_player_lists() returns trigger
language plpgsql security definer set search_path = ''
as $$
declare
  is_full boolean;
begin
  execute format('
    with changed as materialized (select distinct server_id from added),
    owners as materialized (select distinct owner from changed join public.servers on id = server_id)
    select exists (
      select from changed
      where (select count(*) from public.%1$I list where list.server_id = changed.server_id) > 20000
    ) or exists (
      select from owners where (
        select count(*) from public.servers join public.%1$I on server_id = id where servers.owner = owners.owner
      ) > 100000
    )', tg_table_name
  ) into is_full;
  if is_full then
    raise exception 'The player lists of your servers are too long. Remove some names first';
  end if;
  return null;
end
$$;
create trigger limit_player_lists after insert on public.server_whitelist
  referencing new table as added for each statement execute function rules.limit_player_lists();
create trigger limit_player_lists after insert on public.server_banlist
  referencing new table as added for each statement execute function rules.limit_player_lists();
create trigger limit_changed_player_lists after update on public.server_whitelist
  referencing new table as added for each statement execute function rules.limit_player_lists();
create trigger limit_changed_player_lists after update on public.server_banlist
  referencing new table as added for each statement execute function rules.limit_player_lists();

-- Each backup has a copy of the server's settings. The limit is for each member, so that no member uses up those of others.
create function rules.limit_backups() returns trigger
language plpgsql security definer set search_path = ''
as $$
begin
  if (
    select count(*) from public.backups
    where server_id = new.server_id and created_by is not distinct from new.created_by
  ) > 500 then
    raise exception 'You have made too many backups of this world. Delete some first';
  end if;
  return null;
end
$$;
create trigger limit_backups after insert on public.backups
  for each row execute function rules.limit_backups();

-- The requests that an account has sent to strangers in the last hour, and the Minecraft players that it has added. Its
-- notifications do not tell, because they are deleted.
create table rules.sent_requests (
  sender_id uuid not null references public.users (id) on delete cascade,
  receiver_id uuid, -- null for a Minecraft player
  sent_at timestamptz not null default now()
);
create index on rules.sent_requests (sender_id, sent_at);

create function rules.count_request(sender uuid, receiver uuid) returns void
language plpgsql set search_path = ''
as $$
begin
  perform pg_advisory_xact_lock(hashtextextended('requests of ' || sender, 0));
  delete from rules.sent_requests where sender_id = sender and sent_at < now() - interval '1 hour';
  insert into rules.sent_requests (sender_id, receiver_id) values (sender, receiver);
  if exists (
    select from rules.sent_requests where sender_id = sender
    having count(*) > 100 or count(*) filter (where receiver_id = receiver) > 20
  ) then
    raise exception 'You have sent too many requests. Try again in an hour';
  end if;
end
$$;

create function rules.limit_requests() returns trigger
language plpgsql security definer set search_path = ''
as $$
begin
  if exists (
    select from public.friends
    where (requester_user, receiver_user) in ((new.sender_id, new.receiver_id), (new.receiver_id, new.sender_id))
  ) then
    return null;
  end if;
  if (
    select count(*) from public.notifications where sender_id = new.sender_id and receiver_id = new.receiver_id
  ) > 20 then
    raise exception 'This user has not answered your earlier requests yet';
  end if;
  perform rules.count_request(new.sender_id, new.receiver_id);
  return null;
end
$$;
create trigger limit_requests after insert on public.notifications
  for each row execute function rules.limit_requests();

create function rules.limit_players() returns trigger
language plpgsql security definer set search_path = ''
as $$
begin
  if auth.uid() is not null then
    perform rules.count_request(auth.uid(), null);
  end if;
  return null;
end
$$;
create trigger limit_players after insert on public.mc_accounts
  for each row execute function rules.limit_players();
create trigger limit_players after insert on public.user_mc_accounts
  for each row execute function rules.limit_players();

update public.users_private set pinned_servers = array(
  select pin from unnest(pinned_servers) with ordinality as pins (pin, place)
  where length(pin) <= 40 order by place limit 5000
)
where cardinality(pinned_servers) > 5000 or length(array_to_string(pinned_servers, '')) > 200000;
alter table public.users_private add constraint users_private_length check (
  cardinality(pinned_servers) <= 5000 and length(array_to_string(pinned_servers, '')) <= 200000
);

-- Each heartbeat can name another installation. Only the latest ones of an account are kept.
alter table public.user_instances
  add constraint user_instances_length check (length(install_id) <= 200) not valid;
create function rules.forget_installations() returns trigger
language plpgsql security definer set search_path = ''
as $$
begin
  delete from public.user_instances
  where user_id = new.user_id and install_id in (
    select install_id from public.user_instances where user_id = new.user_id order by last_seen desc offset 100
  );
  return null;
end
$$;
create trigger forget_installations after insert on public.user_instances
  for each row execute function rules.forget_installations();

-- As before, but reads the installations once, not for each server.
create or replace function public.mark_silent_offline() returns void
language plpgsql set search_path = ''
as $$
declare
  patience constant interval := '90 seconds';
begin
  update public.users set status = 'offline'
  where status = 'online' and updated_at not between now() - patience and now() + patience
    and not exists (
      select from public.user_instances where user_id = users.id and last_seen >= now() - patience
    );
  update public.servers set status = 'offline', online_player_count = 0
  where status = 'online' and updated_at not between now() - patience and now() + patience
    and not exists (
      select from public.user_instances, unnest(server_ids) as running
      where running = servers.id and last_seen >= now() - patience
    );
end
$$;

-- As before, without the checks that are made by the triggers above.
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
  return created;
exception
  when unique_violation then
    raise exception 'This request is pending already';
end
$$;

revoke execute on function
  rules.check_friend_request, rules.count_request, rules.forget_installations, rules.holds_host_role,
  rules.keep_shared_server, rules.limit_account, rules.limit_backups, rules.limit_player_lists,
  rules.limit_players, rules.limit_requests, rules.lock_friendship, rules.refuse_former_server, rules.remember_server,
  public.end_sharing, public.record_upload
  from public, anon, authenticated, service_role;
-- Row rules and their triggers run with the rights of the calling role.
grant execute on function rules.holds_host_role to authenticated;
grant execute on function public.end_sharing, public.record_upload to service_role;
