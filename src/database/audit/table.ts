/**
 * Columns of the table `audit_log`, which records deletions and audited changes. The audit log creates this table
 * itself, so it isn't part of the schema.
 */
export const AUDIT_LOG_COLUMNS = {
  id: 'INTEGER PRIMARY KEY AUTOINCREMENT',
  user_id: 'TEXT',
  user_name: 'TEXT',
  action_type: 'TEXT NOT NULL',
  table_name: 'TEXT NOT NULL',
  record_id: 'TEXT',
  record_desc: 'TEXT',
  old_data: 'TEXT',
  new_data: 'TEXT',
  diff_data: 'TEXT',
  detail: 'TEXT',
  device_info: 'TEXT',
  create_time: 'INTEGER NOT NULL',
  create_time_str: 'TEXT',
}

export const AUDIT_LOG_INDEXES = {
  idx_audit_create_time: ['create_time'],
  idx_audit_user: ['user_id', 'create_time'],
  idx_audit_table: ['table_name', 'create_time'],
  idx_audit_action: ['action_type', 'create_time'],
}
