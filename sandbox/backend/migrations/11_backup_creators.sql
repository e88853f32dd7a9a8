-- Who made a backup of a shared world. Nobody can be named for those from before.

alter table public.backups add column created_by uuid references public.users (id) on delete set null;
alter table public.backups alter column created_by set default auth.uid();
