/** Each table as its first version made it. It stays as it is: today's schema has to open such files. */
export const FIRST_TABLES = `
CREATE TABLE meta (key TEXT PRIMARY KEY, value TEXT);
CREATE TABLE areas (
  id TEXT PRIMARY KEY, name TEXT NOT NULL, key TEXT NOT NULL UNIQUE, color TEXT NOT NULL,
  sort INTEGER NOT NULL DEFAULT 0
);
CREATE TABLE projects (
  id TEXT PRIMARY KEY, area_id TEXT NOT NULL REFERENCES areas(id), name TEXT NOT NULL, start_date TEXT,
  target_date TEXT, folder TEXT, agent TEXT, after_project_id TEXT, flow_on INTEGER NOT NULL DEFAULT 0,
  sort INTEGER NOT NULL DEFAULT 0
);
CREATE TABLE tasks (
  id INTEGER PRIMARY KEY AUTOINCREMENT, key TEXT NOT NULL UNIQUE, area_id TEXT REFERENCES areas(id),
  project_id TEXT REFERENCES projects(id) ON DELETE SET NULL, title TEXT NOT NULL,
  description TEXT NOT NULL DEFAULT '', status TEXT NOT NULL DEFAULT 'todo', priority INTEGER NOT NULL DEFAULT 0,
  due_date TEXT, planned_date TEXT, estimate_min INTEGER NOT NULL DEFAULT 60, labels TEXT NOT NULL DEFAULT '[]',
  reminder TEXT, agent TEXT, sort_order INTEGER NOT NULL DEFAULT 0, flow_x REAL, flow_y REAL,
  created_at TEXT NOT NULL, updated_at TEXT NOT NULL, completed_at TEXT
);
CREATE TABLE subtasks (
  id INTEGER PRIMARY KEY AUTOINCREMENT, task_id INTEGER NOT NULL REFERENCES tasks(id) ON DELETE CASCADE,
  title TEXT NOT NULL, done INTEGER NOT NULL DEFAULT 0, sort INTEGER NOT NULL DEFAULT 0
);
CREATE TABLE events (
  id INTEGER PRIMARY KEY AUTOINCREMENT, title TEXT NOT NULL, area_id TEXT REFERENCES areas(id),
  start_at TEXT NOT NULL, end_at TEXT NOT NULL, recurrence TEXT
);
CREATE TABLE sessions (
  id TEXT PRIMARY KEY, task_id INTEGER NOT NULL REFERENCES tasks(id) ON DELETE CASCADE, agent TEXT NOT NULL,
  folder TEXT, branch TEXT, status TEXT NOT NULL, started_at TEXT NOT NULL, finished_at TEXT, ended_at TEXT,
  note TEXT, cli_session_id TEXT, continues_session_id TEXT
);
CREATE TABLE session_events (
  id INTEGER PRIMARY KEY AUTOINCREMENT, session_id TEXT NOT NULL REFERENCES sessions(id) ON DELETE CASCADE,
  at TEXT NOT NULL, kind TEXT NOT NULL, text TEXT NOT NULL DEFAULT ''
);
CREATE TABLE reports (
  id INTEGER PRIMARY KEY AUTOINCREMENT, session_id TEXT NOT NULL REFERENCES sessions(id) ON DELETE CASCADE,
  task_id INTEGER NOT NULL REFERENCES tasks(id) ON DELETE CASCADE, outcome TEXT NOT NULL DEFAULT 'done',
  summary TEXT NOT NULL, details TEXT NOT NULL DEFAULT '', criteria TEXT NOT NULL DEFAULT '[]',
  verify TEXT NOT NULL DEFAULT '[]', questions TEXT NOT NULL DEFAULT '[]', links TEXT NOT NULL DEFAULT '[]',
  follow_ups TEXT NOT NULL DEFAULT '[]', created_at TEXT NOT NULL
);
CREATE TABLE attachments (
  id TEXT PRIMARY KEY, task_id INTEGER NOT NULL REFERENCES tasks(id) ON DELETE CASCADE,
  session_id TEXT REFERENCES sessions(id) ON DELETE CASCADE,
  report_id INTEGER REFERENCES reports(id) ON DELETE SET NULL, file TEXT NOT NULL, mime TEXT NOT NULL,
  bytes INTEGER NOT NULL, width INTEGER, height INTEGER, caption TEXT NOT NULL DEFAULT '', created_at TEXT NOT NULL
);
CREATE TABLE session_asks (
  id TEXT PRIMARY KEY, session_id TEXT NOT NULL REFERENCES sessions(id) ON DELETE CASCADE, kind TEXT NOT NULL,
  tool TEXT, text TEXT NOT NULL, asked_at TEXT NOT NULL, expires_at TEXT NOT NULL,
  status TEXT NOT NULL DEFAULT 'pending', answer TEXT, answered_at TEXT
);
CREATE TABLE edges (
  id INTEGER PRIMARY KEY AUTOINCREMENT, from_task_id INTEGER NOT NULL REFERENCES tasks(id) ON DELETE CASCADE,
  to_task_id INTEGER NOT NULL REFERENCES tasks(id) ON DELETE CASCADE, mode TEXT NOT NULL DEFAULT 'auto', at_time TEXT,
  UNIQUE (from_task_id, to_task_id)
);
CREATE TABLE settings (key TEXT PRIMARY KEY, value TEXT NOT NULL);
CREATE TABLE preferences (
  id INTEGER PRIMARY KEY AUTOINCREMENT, topic TEXT NOT NULL, text TEXT NOT NULL, source TEXT NOT NULL DEFAULT 'you',
  updated_at TEXT NOT NULL
);
CREATE TABLE task_note_requests (
  id TEXT PRIMARY KEY, task_id INTEGER NOT NULL REFERENCES tasks(id) ON DELETE CASCADE,
  task_created_at TEXT NOT NULL, display_id TEXT NOT NULL, remember INTEGER NOT NULL DEFAULT 0,
  status TEXT NOT NULL DEFAULT 'pending', requested_at TEXT NOT NULL, expires_at TEXT NOT NULL, note TEXT
);
`;
