-- Notices to all users. The vendor of the application fills these tables by hand.

create table public.app_banners (
  id uuid primary key default gen_random_uuid(),
  title text not null,
  message text,
  type text not null default 'info' check (type in ('critical', 'warning', 'info')),
  action_label text,
  action_url text,
  is_active boolean not null default false,
  starts_at timestamptz,
  expires_at timestamptz,
  target_platforms text[],
  target_architectures text[],
  target_version_range text,
  non_dismissable boolean not null default false,
  priority integer not null default 0
);

create table public.policy_updates (
  id uuid primary key default gen_random_uuid(),
  title text not null,
  description text not null,
  -- The checkboxes that users must tick before they agree: a list of objects with "id" and "label".
  items jsonb not null default '[]',
  is_active boolean not null default false,
  published_at timestamptz,
  created_at timestamptz not null default now(),
  target_version_range text
);

-- Projects that searches hide or mark.
create table public.mod_search_blocklist (
  source text check (source in ('modrinth', 'curseforge')),
  external_project_id text,
  is_hidden boolean not null default true,
  primary key (source, external_project_id)
);

-- The game versions for which the application's own mod is available.
create table public.mod_supported_versions (
  loader text primary key,
  min text not null,
  max text not null
);

-- Temporary corrections of the versions that the Geyser project publishes.
create table public.geyser_supported_versions (
  supported text primary key
);

do $$
declare
  name text;
begin
  foreach name in array array['app_banners', 'policy_updates', 'mod_search_blocklist', 'mod_supported_versions',
    'geyser_supported_versions']
  loop
    execute format('alter table public.%I enable row level security', name);
    execute format('create policy "for all" on public.%I for select using (true)', name);
  end loop;
end
$$;
