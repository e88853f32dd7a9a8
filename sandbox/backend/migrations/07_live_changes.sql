-- Tables whose changes are sent to those who follow them and may see the changed row. Of a deleted row only the key is
-- sent, but to everybody: no key may tell more than ids.

alter publication supabase_realtime add table
  public.users, public.users_private, public.friends, public.notifications, public.servers, public.properties,
  public.multihost_servers, public.multihost_server_users, public.backups;

-- Followed by a column outside the key: the old row must be known to tell whom its deletion concerns.
alter table public.notifications replica identity full;
alter table public.backups replica identity full;
alter table public.servers replica identity full;
