-- Friendships and open requests. Friendships and access always need the consent of both users.

create table public.notifications (
  id uuid primary key default gen_random_uuid(),
  type text not null check (type in ('friends', 'server_invites', 'whitelist_requests')),
  sender_id uuid not null references public.users (id) on delete cascade,
  receiver_id uuid not null references public.users (id) on delete cascade,
  server_id uuid references public.servers (id) on delete cascade,
  meta_data jsonb not null default '{}',
  created_at timestamptz not null default now(),
  -- Prevents duplicate requests.
  unique nulls not distinct (type, sender_id, receiver_id, server_id)
);
create index on public.notifications (receiver_id);

-- Only the web API writes notifications, through the procedure below.
alter table public.notifications enable row level security;
grant delete on public.notifications to authenticated;
create policy "sent or received" on public.notifications to authenticated
  using ((select auth.uid()) in (sender_id, receiver_id));

create table public.friends (
  -- All subscribers get the key of a deleted row, so the key must not identify the two users.
  id uuid primary key default gen_random_uuid(),
  requester_user uuid not null references public.users (id) on delete cascade,
  receiver_user uuid not null references public.users (id) on delete cascade,
  created_at timestamptz not null default now(),
  check (requester_user <> receiver_user)
);
create unique index friends_pair_key
  on public.friends (least(requester_user, receiver_user), greatest(requester_user, receiver_user));
create index on public.friends (requester_user);
create index on public.friends (receiver_user);

alter table public.friends enable row level security;
grant insert (requester_user, receiver_user), delete on public.friends to authenticated;
create policy "one's own friendships" on public.friends for select to authenticated
  using ((select auth.uid()) in (requester_user, receiver_user));
create policy "either ends it" on public.friends for delete to authenticated
  using ((select auth.uid()) in (requester_user, receiver_user));
create policy "whoever was asked accepts" on public.friends for insert to authenticated
  with check (
    receiver_user = (select auth.uid())
    and exists (
      select from public.notifications request
      where request.type = 'friends'
        and request.sender_id = requester_user
        and request.receiver_id = receiver_user
    )
  );

create function rules.is_friend(other uuid) returns boolean
language sql stable security definer set search_path = ''
as $$
  select exists (
    select from public.friends
    where (requester_user = other and receiver_user = auth.uid())
       or (requester_user = auth.uid() and receiver_user = other)
  )
$$;

-- For the web API, which gets the sender from the access token. The error messages are written for users.
create function public.create_notification(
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
  server_owner uuid;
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
    select owner into server_owner from public.servers where id = p_server_id;
    if server_owner is null then
      raise exception 'Server not found';
    end if;
    if p_type = 'server_invites' and server_owner <> p_sender_id then
      raise exception 'You must be the owner of this server to send invites';
    end if;
    if p_type = 'whitelist_requests' and server_owner <> p_receiver_id then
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
revoke execute on function public.create_notification from public, anon, authenticated;

-- The names of servers in requests to a user who may not see these servers yet.
create view public.server_names as
  select id, server_name from public.servers
  where visibility = 'public' or owner = auth.uid() or rules.has_access(id)
    or exists (
      select from public.notifications
      where server_id = servers.id and auth.uid() in (sender_id, receiver_id)
    );

-- Access to servers. A user accepts an invitation by adding a row here, which stays when the invitation is deleted.
alter table public.multihost_server_users enable row level security;
grant insert (server_id, user_id), delete on public.multihost_server_users to authenticated;
create policy "one's own, and those of one's servers and worlds" on public.multihost_server_users
  for select to authenticated
  using (user_id = (select auth.uid()) or rules.is_member(server_id) or rules.owns_server(server_id));
create policy "owners add, the invited accept" on public.multihost_server_users for insert to authenticated
  with check (
    rules.owns_server(server_id)
    or (
      user_id = (select auth.uid())
      and exists (
        select from public.notifications invitation
        where invitation.type = 'server_invites'
          and invitation.receiver_id = user_id
          and invitation.server_id = multihost_server_users.server_id
      )
    )
  );
create policy "owners remove, everybody may leave" on public.multihost_server_users for delete to authenticated
  using (role <> 'owner' and (user_id = (select auth.uid()) or rules.owns_server(server_id)));

create function rules.choose_role() returns trigger
language plpgsql set search_path = ''
as $$
begin
  if current_user = 'authenticated' then
    new.role := 'guest';
    if rules.owns_server(new.server_id) then
      new.role := 'member';
      -- A guest becomes a member.
      delete from public.multihost_server_users
      where server_id = new.server_id and user_id = new.user_id and role = 'guest';
    end if;
  end if;
  return new;
end
$$;
create trigger choose_role before insert on public.multihost_server_users
  for each row execute function rules.choose_role();
