-- User accounts. All users can see a profile, but only its owner can change it.

-- All roles may read, and get only the rows that the row rules allow. Rights to write are granted for each table.
alter default privileges in schema public revoke all on tables from anon, authenticated;
alter default privileges in schema public grant select on tables to anon, authenticated;

-- Helpers of the row rules. Some of them ignore the rules of the tables that they read, so they are outside of the schema
-- that requests can use.
create schema rules;
grant usage on schema rules to anon, authenticated, service_role;

-- A writer may set the time of a change. The default is the current time.
create function rules.stamp_update() returns trigger
language plpgsql set search_path = ''
as $$
begin
  if new.updated_at is not distinct from old.updated_at then
    new.updated_at := now();
  end if;
  return new;
end
$$;

create table public.users (
  id uuid primary key references auth.users (id) on delete cascade,
  -- Other users see this name in lists and messages. The window has the same rule.
  username text check (username ~ '^[A-Za-z0-9_.*]{3,25}$'),
  -- Stored in the row itself, so that viewing a profile sends no request to a third party.
  profile_icon text check (profile_icon like 'data:image/%' and length(profile_icon) <= 200000),
  status text not null default 'offline' check (status in ('online', 'offline')),
  equipped_variants jsonb,
  mojang_uuid text,
  mojang_xuid text,
  updated_at timestamptz not null default now(),
  deleted_at timestamptz
);
create unique index users_username_key on public.users (lower(username));

alter table public.users enable row level security;
grant update (username, profile_icon, status, equipped_variants, mojang_uuid, mojang_xuid, updated_at)
  on public.users to authenticated;
create policy "profiles are public" on public.users for select using (true);
create policy "one's own profile" on public.users for update to authenticated
  using (id = (select auth.uid()));

-- The web API verifies the owner of a Minecraft account before writing these columns. Users can only clear them.
create function rules.guard_minecraft_identity() returns trigger
language plpgsql set search_path = ''
as $$
begin
  if current_user = 'authenticated' and (
    (new.mojang_uuid is not null and new.mojang_uuid is distinct from old.mojang_uuid)
    or (new.mojang_xuid is not null and new.mojang_xuid is distinct from old.mojang_xuid)
  ) then
    raise exception 'A Minecraft account is linked through the web API' using errcode = '42501';
  end if;
  return new;
end
$$;
create trigger guard_minecraft_identity before update on public.users
  for each row execute function rules.guard_minecraft_identity();
create trigger stamp_update before update on public.users
  for each row execute function rules.stamp_update();

-- The private data of an account.
create table public.users_private (
  id uuid primary key references public.users (id) on delete cascade,
  pinned_servers text[] default '{}',
  notifications boolean not null default true,
  marketing_emails boolean not null default false
);
alter table public.users_private enable row level security;
grant update (pinned_servers) on public.users_private to authenticated;
create policy "one's own" on public.users_private to authenticated using (id = (select auth.uid()));

-- The initial name of an account, from its mail address, so that other users can find it. The rules are those of the
-- window: 3 to 25 letters, digits, "_" and ".".
create function rules.first_username(email text) returns text
language plpgsql set search_path = ''
as $$
declare
  base text := left(regexp_replace(split_part(coalesce(email, ''), '@', 1), '[^A-Za-z0-9_.]', '', 'g'), 20);
  wanted text;
begin
  if length(base) < 3 then
    base := 'Player' || base;
  end if;
  wanted := base;
  while exists (select from public.users where lower(username) = lower(wanted)) loop
    wanted := base || (1000 + floor(random() * 99000))::int;
  end loop;
  return wanted;
end
$$;

-- A new user gets both rows at the first sign-in.
create function rules.welcome_user() returns trigger
language plpgsql security definer set search_path = ''
as $$
begin
  -- Another user may take the name at the same moment.
  loop
    begin
      insert into public.users (id, username) values (new.id, rules.first_username(new.email));
      exit;
    exception when unique_violation then
      if exists (select from public.users where id = new.id) then
        raise;
      end if;
    end;
  end loop;
  insert into public.users_private (id) values (new.id);
  return new;
end
$$;
create trigger welcome_user after insert on auth.users
  for each row execute function rules.welcome_user();

-- The computers on which an account is signed in, with the time of their last heartbeat.
create table public.user_instances (
  user_id uuid references public.users (id) on delete cascade,
  install_id text,
  last_seen timestamptz not null default now(),
  -- The servers that run there.
  server_ids uuid[] not null default '{}',
  primary key (user_id, install_id)
);
alter table public.user_instances enable row level security;
create policy "one's own" on public.user_instances for select to authenticated
  using (user_id = (select auth.uid()));
