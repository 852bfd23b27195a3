/**
 * How the store that all Engines of this computer share came to its tables. What is new goes to the end; what stands here
 * is done already on people's computers and never changes.
 *
 * A step only adds: tables, indexes, columns that may be left out. An older Engine may be at work on the same store, or be
 * started on it again, and neither fills nor clears what it doesn't know.
 *
 * threads     `json` is the record that lists show. `runner` is the Engine that works on `turn`; both are null at rest.
 * items       `detail` and `metadata` stand apart from `json`, so that a long conversation can be read with them cut.
 *             While a reply is being written, its text is `detail` and then the deltas from `first_seq` on.
 * events      numbered by conversation without holes. Old ones go, from the front.
 * operations  what a key of a caller has led to, so that a repeat does nothing twice.
 * asks        approvals and questions. The first answer counts.
 * memory      what a model was sent and has answered, as it went out. `fresh` begins it anew: what lies before counts no more.
 * providers   what each provider of models has told: its models, and how the last call went. It holds for that address alone.
 * jobs        commands of the person, each under the key of its request. `runner` is the Engine that runs it, null afterwards.
 *             `listed` is 0 once the folder that it has tidied up is gone, and for what the agent has left running: that has
 *             "agent" for a `fingerprint`.
 * about       what the store knows of itself. `jobs` is a name for the place where jobs are kept: a new store has another.
 * changes     what each call has done to the files, under the id of the call. `ended` is null while it is at work, and
 *             `size` is what its patches take up, and the old files, which lie beside the store.
 * artifacts   the pictures that tools have returned, in base64, under the ids that their items name.
 * said        the words of the person in each conversation, for searching. It can be made anew from the items.
 * facts       what is remembered from one conversation to the next: about the person, or about the folder that `project` names.
 *             What was forgotten keeps its row, without its words. `changed` numbers all changes; `key` is that of the last request.
 * routines    `due` is when it runs next; null while it is paused.
 * tasks       what was due, or will be: runs of a routine, and messages that are sent later, which have no `routine`. One for
 *             each time, so that no two Engines begin the same. Their conversation is named in `json`: they outlive it.
 * ossels      the person's specialists, one crew for all folders. What each goes by is a file, see `engine/crew/souls.ts`.
 * homes       where a specialist is at home while a folder is open.
 * missions    work that several agents do side by side. `thread` is the conversation that it belongs to, once it has begun;
 *             those of its workers name that as their `leader`. `runner` is the Engine that hands out its tasks.
 * mail        what agents write to each other. `thread` is the conversation that gets it.
 * moves       conversations that are on their way to the cloud or back, or live there. See engine/threads/whereabouts.ts.
 * engines     whoever runs turns. Whether one lives is told by its lock alone, see alive.ts.
 */
export const steps = [
  `
create table threads (
  id text primary key, json text not null, runner text, turn text, stopping integer not null default 0,
  archived integer not null default 0, words text not null default '', updated_at text not null
);
create index threads_recent on threads (updated_at);
create index threads_running on threads (runner) where runner is not null;
create table turns (n integer primary key, thread text not null, id text not null unique, status text not null, json text not null);
create index turns_of_thread on turns (thread, n);
create table items (
  n integer primary key, thread text not null, turn text not null, id text not null unique, kind text not null,
  status text not null, first_seq integer, size integer not null, json text not null, metadata text, detail text
);
create index items_of_thread on items (thread, n);
create index items_of_turn on items (turn, n);
create index items_open on items (thread) where status in ('queued', 'in_progress');
create table events (thread text not null, seq integer not null, json text not null, primary key (thread, seq)) without rowid;
create table operations (key text primary key, thread text not null, answer text not null) without rowid;
create index operations_of_thread on operations (thread);
create table asks (
  id text primary key, thread text not null, turn text not null, kind text not null, json text not null, answer text
);
create index asks_of_thread on asks (thread);
create table grants (id text primary key, thread text not null, workspace text, key text not null, json text not null);
create index grants_of_thread on grants (thread);
create table engines (id text primary key, pid integer not null, since text not null);
`,
  `
create table memory (
  n integer primary key, thread text not null, turn text not null, fresh integer not null default 0, json text not null
);
create index memory_of_thread on memory (thread, n);
`,
  `
create table providers (
  id text primary key, address text not null, models text, listed text, recommended text,
  away integer not null default 0, trouble text
);
create index turns_since on turns (iif(json_valid(json), json_extract(json, '$.created_at'), null));
`,
  `
create table jobs (
  n integer primary key, id text not null unique, thread text not null, key text not null unique, workspace text not null,
  purpose text not null, status text not null, exit_code integer, command text not null, fingerprint text not null,
  runner text, stopping integer not null default 0, listed integer not null default 1,
  created_at integer not null, updated_at integer not null, output text not null default '', errors text not null default ''
);
create index jobs_of_thread on jobs (thread);
create index jobs_running on jobs (runner) where runner is not null;
create table about (name text not null, value text not null);
insert into about (name, value) values ('jobs', 'jobs_' || lower(hex(randomblob(16))));
`,
  `
create table changes (
  n integer primary key, thread text not null, turn text not null, call text not null unique, folder text not null,
  began integer not null, ended integer, size integer not null default 0, json text not null
);
create index changes_of_thread on changes (thread);
create index changes_ended on changes (ended);
create index changes_kept on changes (n) where size > 0;
`,
  `
create table artifacts (
  n integer primary key, thread text not null, turn text not null, id text not null, content text not null,
  unique (turn, id)
);
create index artifacts_of_thread on artifacts (thread);
`,
  `
create table said (thread text primary key, words text not null);
`,
  `
create table facts (
  n integer primary key, id text not null unique, revision integer not null, status text not null, project text,
  changed integer not null unique, key text, json text not null
);
`,
  `
create table routines (n integer primary key, id text not null unique, due text, json text not null);
create index routines_due on routines (due) where due is not null;
create table tasks (
  n integer primary key, id text not null unique, routine text, due text not null, status text not null, json text not null,
  unique (routine, due)
);
create index tasks_open on tasks (status, due) where status in ('pending', 'queued', 'running');
insert into about (name, value) values ('schedule', '0');
`,
  `
create table ossels (n integer primary key, id text not null unique, json text not null);
create table homes (n integer primary key, ossel text not null, folder text not null, thread text not null, unique (ossel, folder));
`,
  `
alter table threads add column leader text;
create index threads_led on threads (leader) where leader is not null;
create index threads_listed on threads (updated_at) where leader is null;
create table missions (
  n integer primary key, id text not null unique, thread text, folder text not null, status text not null, runner text,
  updated_at text not null, json text not null
);
create index missions_of_thread on missions (thread);
create index missions_of_folder on missions (folder, n);
create index missions_running on missions (runner) where runner is not null;
`,
  `
create table mail (
  n integer primary key, id text not null unique, mission text, thread text not null, source text not null,
  status text not null, json text not null
);
create index mail_of_thread on mail (thread, n);
create index mail_from on mail (source);
create index mail_of_mission on mail (mission, n) where mission is not null;
`,
  `
create table pools (n integer primary key, route text not null unique, json text not null);
`,
  `
create index threads_helping on threads (updated_at) where leader is not null;
`,
  `
create table moves (n integer primary key, thread text not null unique, id text not null, kind text not null, json text not null);
`,
]
