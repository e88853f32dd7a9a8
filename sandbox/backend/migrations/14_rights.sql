-- The rights of each role. The row rules limit them to certain rows. These rights replace all default rights of the
-- hosting platform. Later migrations grant the rights for their own tables and functions.

alter default privileges in schema public revoke all on tables from anon, authenticated, service_role;
alter default privileges in schema public revoke all on functions from anon, authenticated, service_role;
alter default privileges in schema public revoke all on sequences from anon, authenticated, service_role;

revoke all on
  public.app_banners, public.backup_settings, public.backups, public.files, public.friends,
  public.geyser_supported_versions, public.mc_accounts, public.mod_search_blocklist, public.mod_supported_versions,
  public.multihost_server_users, public.multihost_servers, public.multihost_storage_blobs, public.notifications,
  public.policy_updates, public.properties, public.rollbacks, public.server_banlist, public.server_names,
  public.server_whitelist, public.servers, public.servers_p2p_info, public.user_instances, public.user_mc_accounts,
  public.users, public.users_private
  from public, anon, authenticated, service_role;
revoke execute on function
  public.create_backup_transaction, public.create_multihost_server_transaction_dev, public.create_notification,
  public.handle_app_heartbeat, public.mark_silent_offline, public.record_upload, public.restore_backup,
  public.restore_settings, public.roll_back_world
  from public, anon, authenticated, service_role;
revoke execute on all functions in schema rules from public, anon, authenticated, service_role;

grant usage on schema public, rules to anon, authenticated, service_role;

-- Anonymous users.
grant select on
  public.app_banners, public.geyser_supported_versions, public.mod_search_blocklist, public.mod_supported_versions,
  public.policy_updates, public.server_banlist, public.server_whitelist, public.servers, public.users
  to anon;
-- Row rules run with the rights of the calling role.
grant execute on function rules.has_access to anon;

-- Signed-in users.
grant select on
  public.app_banners, public.backups, public.files, public.friends, public.geyser_supported_versions,
  public.mc_accounts, public.mod_search_blocklist, public.mod_supported_versions, public.multihost_server_users,
  public.multihost_servers, public.multihost_storage_blobs, public.notifications, public.policy_updates,
  public.properties, public.server_banlist, public.server_names, public.server_whitelist, public.servers,
  public.servers_p2p_info, public.user_instances, public.user_mc_accounts, public.users, public.users_private
  to authenticated;
grant insert, update, delete on
  public.server_banlist, public.server_whitelist, public.servers, public.servers_p2p_info
  to authenticated;
grant update (username, profile_icon, status, equipped_variants, mojang_uuid, mojang_xuid, updated_at)
  on public.users to authenticated;
grant update (pinned_servers) on public.users_private to authenticated;
grant delete on public.notifications to authenticated;
grant insert (requester_user, receiver_user), delete on public.friends to authenticated;
grant insert (server_id, user_id), delete on public.multihost_server_users to authenticated;
grant update (
  metadata, host_user_id, host_install_id, action, auto_upload_while_hosting, auto_upload_on_stop, updated_at
) on public.multihost_servers to authenticated;
grant update (property_value, updated_at) on public.properties to authenticated;
grant update (folder_hash) on public.backups to authenticated;
grant insert (uuid, mc_username, xuid), update (uuid, mc_username, xuid) on public.mc_accounts to authenticated;
grant insert, delete on public.user_mc_accounts to authenticated;
grant execute on function
  public.create_backup_transaction, public.create_multihost_server_transaction_dev, public.handle_app_heartbeat,
  rules.has_access, rules.hosts_server, rules.is_friend, rules.is_member, rules.is_shared, rules.member_servers,
  rules.owns_server
  to authenticated;

-- The web API, which ignores the row rules.
grant select on
  public.app_banners, public.backup_settings, public.backups, public.files, public.friends,
  public.geyser_supported_versions, public.mc_accounts, public.mod_search_blocklist, public.mod_supported_versions,
  public.multihost_server_users, public.multihost_servers, public.multihost_storage_blobs, public.notifications,
  public.policy_updates, public.properties, public.rollbacks, public.server_banlist, public.server_whitelist,
  public.servers, public.servers_p2p_info, public.user_instances, public.user_mc_accounts, public.users,
  public.users_private
  to service_role;
grant insert, delete on public.notifications to service_role;
grant insert, update, delete on public.files, public.multihost_storage_blobs to service_role;
grant update, delete on public.multihost_servers, public.servers to service_role;
grant delete on public.backups to service_role;
grant insert on public.rollbacks to service_role;
grant update on public.properties, public.users, public.users_private to service_role;
grant execute on function
  public.create_notification, public.mark_silent_offline, public.record_upload, public.restore_backup,
  public.restore_settings, public.roll_back_world
  to service_role;
