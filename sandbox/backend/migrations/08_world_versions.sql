-- Transactions of the web API for the versions of a shared world. The web API has already checked that the
-- caller is a member.

-- Records a complete upload. A repeated call after a lost response changes nothing, however late: an old version must not
-- replace a newer one, or undo a later restore.
-- `uploaded`: [{"file_name", "size"}]; `deleted`: names of deleted files.
create function public.record_upload(
  p_server_id uuid, p_timestamp timestamptz, p_folder_hash text, p_uploaded jsonb, p_deleted text[]
) returns void
language plpgsql set search_path = ''
as $$
begin
  perform from public.multihost_servers where id = p_server_id and last_uploaded >= p_timestamp for update;
  if found or exists (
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

-- Finished restores, identified by the times in their requests.
create table public.rollbacks (
  server_id uuid references public.multihost_servers (id) on delete cascade,
  rollback_time timestamptz,
  primary key (server_id, rollback_time)
);
alter table public.rollbacks enable row level security;

-- Restores a backup. Later versions stay in the storage, because later backups may need them. A repeated call after a lost
-- response changes nothing, however late. Returns whether this call has restored the backup.
create function public.roll_back_world(
  p_server_id uuid, p_backup_time timestamptz, p_rollback_time timestamptz
) returns boolean
language plpgsql set search_path = ''
as $$
declare
  kept public.backups;
begin
  select * into kept from public.backups
  where server_id = p_server_id and "timestamp" = p_backup_time limit 1;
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

revoke execute on function public.record_upload, public.roll_back_world from public, anon, authenticated;
