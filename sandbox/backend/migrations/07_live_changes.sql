-- Tables whose changes are sent to subscribers who may see the changed row. For a deleted row only the key is sent, but to
-- all subscribers: so keys must contain nothing but ids.

alter publication supabase_realtime add table
  public.users, public.users_private, public.friends, public.notifications, public.servers, public.properties,
  public.multihost_servers, public.multihost_server_users, public.backups;

-- Clients filter these tables by a column outside of the key, so the event of a deletion needs the whole old row.
alter table public.notifications replica identity full;
alter table public.backups replica identity full;
alter table public.servers replica identity full;
