-- The Minecraft players that users claim to be. Only the player in `users` is verified, by the web API.

create table public.mc_accounts (
  -- The player's id, in lower case with dashes.
  uuid uuid primary key,
  mc_username text not null check (mc_username <> ''),
  xuid text check (xuid ~ '^\d{5,32}$'),
  updated_at timestamptz not null default now()
);
alter table public.mc_accounts enable row level security;
grant insert (uuid, mc_username, xuid), update (uuid, mc_username, xuid) on public.mc_accounts to authenticated;
create policy "players are known to whoever is signed in" on public.mc_accounts to authenticated
  using (true) with check (true);
create trigger stamp_update before update on public.mc_accounts
  for each row execute function rules.stamp_update();

create table public.user_mc_accounts (
  mc_account_id uuid references public.mc_accounts (uuid) on delete cascade,
  vezorivarive_account_id uuid references public.users (id) on delete cascade,
  primary key (mc_account_id, vezorivarive_account_id)
);
create index on public.user_mc_accounts (vezorivarive_account_id);
alter table public.user_mc_accounts enable row level security;
grant insert, delete on public.user_mc_accounts to authenticated;
create policy "one's own" on public.user_mc_accounts to authenticated
  using (vezorivarive_account_id = (select auth.uid()));

-- Several users of one household may share a player, and each of them may update it. Other users cannot change a player
-- that is already linked.
create function rules.keep_players_of_others() returns trigger
language plpgsql security definer set search_path = ''
as $$
begin
  if auth.uid() is not null
    and exists (select from public.user_mc_accounts where mc_account_id = old.uuid)
    and not exists (
      select from public.user_mc_accounts
      where mc_account_id = old.uuid and vezorivarive_account_id = auth.uid()
    )
  then
    return old;
  end if;
  return new;
end
$$;
create trigger keep_players_of_others before update on public.mc_accounts
  for each row execute function rules.keep_players_of_others();
