-- The creators of backups of shared worlds. Unknown for older backups.

alter table public.backups add column created_by uuid references public.users (id) on delete set null;
alter table public.backups alter column created_by set default auth.uid();
