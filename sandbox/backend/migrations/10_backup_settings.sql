-- A backup of a shared world also contains the settings files of its server at that time. Only the web API reads
-- them, for members who restore the settings too.

create table public.backup_settings (
  backup_id uuid references public.backups (id) on delete cascade,
  property_key text,
  property_value text,
  kept_at timestamptz not null default now(),
  primary key (backup_id, property_key)
);
alter table public.backup_settings enable row level security;

create function rules.keep_settings() returns trigger
language plpgsql security definer set search_path = ''
as $$
begin
  insert into public.backup_settings (backup_id, property_key, property_value)
  select new.id, property_key, property_value from public.properties
  where server_id = new.server_id and property_key <> 'online_players.json' and property_value is not null;
  return null;
end
$$;
create trigger keep_settings after insert on public.backups
  for each row execute function rules.keep_settings();

-- If one version has several backups, the first has the settings from the time of play.
create function public.restore_settings(p_server_id uuid, p_backup_time timestamptz) returns void
language sql set search_path = ''
as $$
  update public.properties set property_value = kept.property_value
  from public.backup_settings kept
  where properties.server_id = p_server_id and properties.property_key = kept.property_key
    and properties.property_value is distinct from kept.property_value
    and kept.backup_id = (
      select backup_id from public.backup_settings join public.backups on id = backup_id
      where server_id = p_server_id and "timestamp" = p_backup_time order by kept_at limit 1
    );
$$;
revoke execute on function public.restore_settings from public, anon, authenticated;
