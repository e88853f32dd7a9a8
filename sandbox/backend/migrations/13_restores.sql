-- Restores a world and its settings in one transaction, so that a repeated request never finds a partial restore.
create function public.restore_backup(
  p_server_id uuid, p_backup_time timestamptz, p_rollback_time timestamptz, p_with_settings boolean default false
) returns void
language plpgsql set search_path = ''
as $$
declare
  is_new boolean := public.roll_back_world(p_server_id, p_backup_time, p_rollback_time);
begin
  if is_new and p_with_settings then
    perform public.restore_settings(p_server_id, p_backup_time);
  end if;
end
$$;
