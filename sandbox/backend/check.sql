-- Lists what is missing in the database of the backend, one row each, and how to fix it. Changes nothing.
with
-- r: read, a: add, w: change, W: change every column, d: delete
tables (name, anon, authenticated, service_role) as (values
  ('app_banners', 'r', 'r', 'r'),
  ('backup_settings', '', '', 'r'),
  ('backups', '', 'rw', 'rd'),
  ('files', '', 'r', 'raWd'),
  ('friends', '', 'rad', 'r'),
  ('geyser_supported_versions', 'r', 'r', 'r'),
  ('mc_accounts', '', 'raw', 'r'),
  ('mod_search_blocklist', 'r', 'r', 'r'),
  ('mod_supported_versions', 'r', 'r', 'r'),
  ('multihost_server_users', '', 'rad', 'r'),
  ('multihost_servers', '', 'rw', 'rWd'),
  ('multihost_storage_blobs', '', 'r', 'raWd'),
  ('notifications', '', 'rd', 'rad'),
  ('policy_updates', 'r', 'r', 'r'),
  ('properties', '', 'rw', 'rW'),
  ('rollbacks', '', '', 'ra'),
  ('server_banlist', 'r', 'raWd', 'r'),
  ('server_names', '', 'r', ''),
  ('server_whitelist', 'r', 'raWd', 'r'),
  ('servers', 'r', 'raWd', 'rWd'),
  ('servers_p2p_info', '', 'raWd', 'r'),
  ('user_instances', '', 'r', 'r'),
  ('user_mc_accounts', '', 'rad', 'r'),
  ('users', 'r', 'rw', 'rW'),
  ('users_private', '', 'rw', 'rW')
),
functions (name, caller) as (values
  ('public.create_backup_transaction', 'authenticated'),
  ('public.create_multihost_server_transaction_dev', 'authenticated'),
  ('public.handle_app_heartbeat', 'authenticated'),
  ('public.confirm_player', 'service_role'),
  ('public.create_notification', 'service_role'),
  ('public.end_sharing', 'service_role'),
  ('public.mark_silent_offline', 'service_role'),
  ('public.record_upload', 'service_role'),
  ('public.restore_backup', 'service_role'),
  ('public.restore_settings', 'service_role'),
  ('public.roll_back_world', 'service_role'),
  ('rules.has_access', 'anon'),
  ('rules.has_access', 'authenticated'),
  ('rules.holds_host_role', 'authenticated'),
  ('rules.hosts_server', 'authenticated'),
  ('rules.is_friend', 'authenticated'),
  ('rules.is_member', 'authenticated'),
  ('rules.is_shared', 'authenticated'),
  ('rules.member_servers', 'authenticated'),
  ('rules.owns_server', 'authenticated')
),
followed (name) as (values
  ('backups'), ('friends'), ('multihost_server_users'), ('multihost_servers'), ('notifications'), ('properties'),
  ('servers'), ('users'), ('users_private')
),
-- One object that only this migration creates. 14 only sets rights, which are compared below.
migrations (name, is_done) as (values
  ('01_accounts', to_regclass('public.users') is not null),
  ('02_servers', to_regclass('public.servers') is not null),
  ('03_friends', to_regclass('public.friends') is not null),
  ('04_shared_worlds', to_regclass('public.multihost_servers') is not null),
  ('05_running_servers', to_regclass('public.servers_p2p_info') is not null),
  ('06_notices', to_regclass('public.app_banners') is not null),
  ('07_live_changes', exists (
    select from pg_publication_tables join followed on name = tablename
    where pubname = 'supabase_realtime' and schemaname = 'public'
  )),
  ('08_world_versions', to_regclass('public.rollbacks') is not null),
  ('09_minecraft_accounts', to_regclass('public.mc_accounts') is not null),
  ('10_backup_settings', to_regclass('public.backup_settings') is not null),
  ('11_backup_creators', exists (
    select from pg_attribute where attrelid = to_regclass('public.backups') and attname = 'created_by'
  )),
  ('12_strangers', to_regproc('rules.use_up_invitation') is not null),
  ('13_restores', to_regproc('public.restore_backup') is not null),
  ('15_agreed_members', to_regproc('public.confirm_player') is not null),
  ('16_parallel_requests', to_regproc('rules.holds_host_role') is not null)
),
present as (
  select name, to_regclass('public.' || name) as id, role, wanted
  from tables, lateral (values
    ('anon', anon), ('authenticated', authenticated), ('service_role', service_role)
  ) as rights (role, wanted)
),
granted as (
  select *, concat(
    case when has_any_column_privilege(role, id, 'select') then 'r' end,
    case when has_any_column_privilege(role, id, 'insert') then 'a' end,
    case when has_table_privilege(role, id, 'update') then 'W'
      when has_any_column_privilege(role, id, 'update') then 'w' end,
    case when has_table_privilege(role, id, 'delete') then 'd' end
  ) as found
  from present where id is not null
),
callable as (
  select format('%s.%s', pronamespace::regnamespace, proname) as name, role, prosecdef as is_definer,
    has_function_privilege(role, pg_proc.oid, 'execute') as can_call,
    exists (select from unnest(proconfig) as setting where setting like 'search_path=%') as has_path
  from pg_proc, unnest(array['anon', 'authenticated', 'service_role']) as role
  where pronamespace in (select oid from pg_namespace where nspname in ('public', 'rules'))
    and not exists (select from pg_depend where objid = pg_proc.oid and deptype = 'e')
),
unfinished (what, mend) as (
  select format('Migration %s has not run', name), format('Run migrations/%s.sql', name)
  from migrations where not is_done
),
faults (what, mend) as (
  select distinct format('Table public.%s does not exist', name), 'Restore it from a backup of the database'
  from present where id is null
  union all
  select format('Role %s has the rights "%s" on public.%s in place of "%s"', role, found, name, wanted),
    'Run migrations/14_rights.sql, also if it has run before'
  from granted where found <> wanted
  union all
  select format('Role %s cannot call %s', caller, name), format('grant execute on function %s to %s', name, caller)
  from functions where not exists (
    select from callable where callable.name = functions.name and role = caller and can_call
  )
  union all
  select format('Role %s can call %s', role, name), format('revoke execute on function %s from public, %s', name, role)
  from callable where can_call and name in (select name from functions)
    and (name, role) not in (select name, caller from functions)
  union all
  select distinct format('Function %s runs with all rights and without a fixed search_path', name),
    format('alter function %s set search_path = ''''', name)
  from callable where is_definer and not has_path
  union all
  select format('Table public.%s has no row security', relname),
    format('alter table public.%I enable row level security', relname)
  from pg_class where relnamespace = 'public'::regnamespace and relkind in ('r', 'p') and not relrowsecurity
  union all
  select format('Changes in public.%s are not sent to the application', name),
    format('alter publication supabase_realtime add table public.%I', name)
  from followed where name not in (
    select tablename from pg_publication_tables where pubname = 'supabase_realtime' and schemaname = 'public'
  )
  union all
  select format('Deletions in public.%s are not sent to the application', relname),
    format('alter table public.%I replica identity full', relname)
  from pg_class where relnamespace = 'public'::regnamespace and relname in ('backups', 'notifications', 'servers')
    and relkind = 'r' and relreplident <> 'f'
  union all
  select 'New accounts get no profile', 'Run the last statement of rules.welcome_user in migrations/01_accounts.sql'
  where not exists (
    select from pg_trigger where tgname = 'welcome_user' and tgrelid = 'auth.users'::regclass and tgenabled <> 'D'
  )
  union all
  select 'No job marks silent users and servers as offline',
    'Enable pg_cron and run the end of migrations/05_running_servers.sql, or call public.mark_silent_offline() every minute'
  where case when to_regclass('cron.job') is null then true else
    query_to_xml('select from cron.job where active and command like ''%mark_silent_offline%''', false, true, '')::text
      not like '%<row%'
  end
),
-- A missing migration causes most other faults, and fixing it fixes them too.
missing as (
  select * from unfinished
  union all
  select * from faults where not exists (select from unfinished)
)
select what, mend from missing
union all
select 'Nothing is missing', '' where not exists (select from missing)
order by what;
