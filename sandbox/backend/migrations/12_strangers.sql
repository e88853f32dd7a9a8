-- Limits for what users can do to strangers, and to users who have removed them.

-- Stops here if 04 or 05 has not run: they could not run after this migration.
select 'rules.free_host_role'::regproc, 'public.handle_app_heartbeat'::regproc;

-- Other users' windows show these values, and a short SVG image can freeze a window.
update public.users set profile_icon = null
where profile_icon !~* '^data:image/(png|jpe?g)[;,]';
alter table public.users
  add constraint users_picture_of_pixels check (profile_icon ~* '^data:image/(png|jpe?g)[;,]');

-- The limits are far above what the application writes. Existing rows keep their values until the next change.
alter table public.users
  add constraint users_length check (length(equipped_variants::text) <= 10000) not valid;
alter table public.servers
  add constraint servers_length check (
    length(concat(server_name, server_url, server_type, version, install_id, max_players)) <= 2000
    and length(required_mods::text) <= 2000000
  ) not valid;
alter table public.notifications
  add constraint notifications_length check (length(meta_data::text) <= 2000) not valid;
alter table public.mc_accounts
  add constraint mc_accounts_length check (length(mc_username) <= 100) not valid;

-- A friend request or an invitation is valid once: accepting it deletes it. The end of a friendship or an access also
-- deletes older requests.

drop policy "whoever was asked accepts" on public.friends;
create policy "the receiver of a request accepts" on public.friends for insert to authenticated
  with check (receiver_user = (select auth.uid()));

create function rules.use_up_friend_request() returns trigger
language plpgsql security definer set search_path = ''
as $$
begin
  delete from public.notifications
  where type = 'friends' and sender_id = new.requester_user and receiver_id = new.receiver_user;
  -- A repeated acceptance after a lost response reports that both are friends already.
  if not found and auth.uid() is not null and not rules.is_friend(new.requester_user) then
    raise exception 'This friend request does not exist any more' using errcode = '42501';
  end if;
  return new;
end
$$;
create trigger use_up_friend_request before insert on public.friends
  for each row execute function rules.use_up_friend_request();

create function rules.cancel_friend_requests() returns trigger
language plpgsql security definer set search_path = ''
as $$
begin
  delete from public.notifications
  where type = 'friends' and (sender_id, receiver_id)
    in ((old.requester_user, old.receiver_user), (old.receiver_user, old.requester_user));
  return null;
end
$$;
create trigger cancel_friend_requests after delete on public.friends
  for each row execute function rules.cancel_friend_requests();

drop policy "owners add, the invited accept" on public.multihost_server_users;
create policy "owners add, invited users accept" on public.multihost_server_users for insert to authenticated
  with check (user_id = (select auth.uid()) or rules.owns_server(server_id));

create function rules.use_up_invitation() returns trigger
language plpgsql security definer set search_path = ''
as $$
begin
  delete from public.notifications
  where type = 'server_invites' and receiver_id = new.user_id and server_id = new.server_id;
  if not found and auth.uid() is not null
    and not rules.owns_server(new.server_id) and not rules.has_access(new.server_id)
  then
    raise exception 'This invitation does not exist any more' using errcode = '42501';
  end if;
  return new;
end
$$;
create trigger use_up_invitation before insert on public.multihost_server_users
  for each row execute function rules.use_up_invitation();

create function rules.cancel_invitations() returns trigger
language plpgsql security definer set search_path = ''
as $$
begin
  delete from public.notifications
  where type = 'server_invites' and receiver_id = old.user_id and server_id = old.server_id;
  return null;
end
$$;
create trigger cancel_invitations after delete on public.multihost_server_users
  for each row execute function rules.cancel_invitations();

-- A member who is removed while hosting can no longer delete the address of their own computer.
create or replace function rules.free_host_role() returns trigger
language plpgsql security definer set search_path = ''
as $$
begin
  update public.multihost_servers set host_user_id = null, host_install_id = null, action = null
  where id = old.server_id and host_user_id = old.user_id;
  delete from public.servers_p2p_info way using public.servers
  where way.id = old.server_id and way.published_by = old.user_id
    and servers.id = way.id and servers.owner <> old.user_id;
  return null;
end
$$;

-- A heartbeat counts only for servers that the user owns or hosts.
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
  update public.servers set status = 'online', last_online = now()
  where id = any (running) and status <> 'online';
end
$$;

-- Users can set the time of a change themselves, even to a future time.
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
      select from public.user_instances where servers.id = any (server_ids) and last_seen >= now() - patience
    );
end
$$;

-- Any user can link any player. If other users have linked the same player, only its verified owner can change the name.
create or replace function rules.keep_players_of_others() returns trigger
language plpgsql security definer set search_path = ''
as $$
begin
  if auth.uid() is not null
    and exists (
      select from public.user_mc_accounts
      where mc_account_id = old.uuid and vezorivarive_account_id <> auth.uid()
    )
    and not exists (
      select from public.users
      where id = auth.uid() and replace(mojang_uuid, '-', '') = replace(old.uuid::text, '-', '')
    )
  then
    return old;
  end if;
  return new;
end
$$;
