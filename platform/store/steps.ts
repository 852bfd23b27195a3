/**
 * How the platform's store came to its tables. What is new goes to the end, and what stands here never changes.
 *
 * operations     what a change has answered, by who asked for it and under which key: a repeat does nothing twice.
 * conversations  `thread` is the conversation on its computer, `heard` the last event of it that stands in the record, and
 *                `turn` what runs there. Its events are numbered `shift` higher here than there.
 * envelopes      the record of a conversation. `piece_of` names the item whose text grows by this entry, until it is whole.
 * messages       what people have said, in the order in which the agent hears it.
 * files          what messages bring along, in base64.
 * invitations    by e-mail, into the conversation, project or organization that is their `target`.
 * connections    the apps that somebody's account is connected to. Nothing in them is secret: what the account has signed in
 *                with lies in `connection_keys`, sealed.
 * projects       `updated_at` is the version that a change is made to: it moves with what people write there alone.
 * room_messages  `root` is the message that it answers; a root may lead to the `conversation` that works on it.
 * chat_links     private chats elsewhere, and the work that each of them opens.
 * program_runs   planned work that isn't over yet. It has begun once there is a `root`, its message in the project's room.
 * organization_trail  what was done there, each entry under the seal of all before it. `entries` and `seal` of the
 *                     organization are those of the last one.
 * setup_runs     how computers were set up, or tried, and under which key that was asked for. `setup_lines` is what it wrote.
 */
export const steps = [
  `
  create table operations (key text primary key, answer text not null, at integer not null) without rowid;
  create table people (id text primary key, called text not null unique, email text not null, json text not null);
  create table sessions (
    id text primary key, person text not null, device text not null, access text not null, access_until integer not null,
    refresh text not null, refresh_until integer not null, earlier text
  );
  create index session_access on sessions (access);
  create index session_refresh on sessions (refresh);
  create index session_earlier on sessions (earlier) where earlier is not null;
  create table conversations (
    id text primary key, title text not null, preview text not null, updated_at text not null, archived_at text,
    revision integer not null default 0, computer text not null, thread text, heard integer not null default 0,
    shift integer not null default 0, turn text, json text not null default '{}'
  );
  create index conversation_computer on conversations (computer);
  create table members (
    n integer primary key, conversation text not null, person text not null, role text not null, invited_by text,
    unique (conversation, person)
  );
  create index member_person on members (person);
  create table invites (
    n integer primary key, id text not null unique, conversation text not null, email text not null, role text not null,
    inviter text not null, status text not null, created_at text not null, expires_at text not null
  );
  create index invite_conversation on invites (conversation);
  create index invite_email on invites (email);
  create table envelopes (
    conversation text not null, cursor integer not null, piece_of text, json text not null,
    primary key (conversation, cursor)
  ) without rowid;
  create index envelope_piece on envelopes (conversation, piece_of) where piece_of is not null;
  create table messages (
    n integer primary key, id text not null unique, conversation text not null, person text not null, state text not null,
    turn text, json text not null
  );
  create index message_conversation on messages (conversation, state);
  create index message_turn on messages (turn) where turn is not null;
  create table files (
    id text primary key, person text not null, conversation text, name text not null, mime text not null,
    size integer not null, content text not null
  );
  create index file_person on files (person);
  create table computers (
    id text primary key, owner text not null, environment text, status text not null, json text not null
  );
  create index computer_owner on computers (owner);
  create table environments (
    n integer primary key, id text not null unique, owner text not null, name text not null collate nocase,
    revision integer not null, is_default integer not null default 0, archived integer not null default 0,
    json text not null
  );
  create unique index environment_name on environments (owner, name) where archived = 0;
  create table repositories (id text primary key, person text not null, json text not null);
  create index repository_person on repositories (person);
  `,
  `
  create table saved_plugins (
    n integer primary key, person text not null, entry text not null, revision text not null, unique (person, entry)
  );
  create table connections (
    id text primary key, person text not null, app text not null, json text not null, unique (person, app)
  );
  `,
  `
  alter table conversations add column project text;
  create index conversation_project on conversations (project) where project is not null;
  create table project_answers (
    conversation text primary key, project text not null, answer text not null, updated_at text not null
  ) without rowid;
  create index project_answer on project_answers (project);
  create table projects (
    n integer primary key, id text not null unique, updated_at text not null, json text not null
  );
  create table project_people (
    n integer primary key, project text not null, person text not null, role text not null, joined_at text not null,
    unique (project, person)
  );
  create index project_person on project_people (person);
  create table project_invitations (
    n integer primary key, id text not null unique, project text not null, email text not null, inviter text not null,
    status text not null, created_at text not null, expires_at text not null
  );
  create index project_invitation on project_invitations (project);
  create index project_invitation_email on project_invitations (email);
  create table project_notes (
    n integer primary key, id text not null unique, project text not null, kind text not null, content text not null,
    revision integer not null, created_at text not null, updated_at text not null
  );
  create index project_note on project_notes (project);
  create table project_files (
    n integer primary key, id text not null unique, project text not null, name text not null, mime text not null,
    size integer not null, updated_at text not null, content text not null
  );
  create index project_file on project_files (project);
  create table project_programs (n integer primary key, id text not null unique, project text not null, json text not null);
  create index project_program on project_programs (project);
  create table room_messages (
    n integer primary key, id text not null unique, project text not null, root text, author_kind text not null,
    author text not null, body text not null, created_at text not null, conversation text
  );
  create index room_message on room_messages (project, root);
  create table room_hearts (
    message text not null, person text not null, primary key (message, person)
  ) without rowid;
  create table reply_watches (
    root text not null, person text not null, project text not null, actor text, revision integer not null, matched text,
    primary key (root, person)
  ) without rowid;
  create table reply_notices (
    n integer primary key, id text not null unique, person text not null, project text not null, root text not null,
    message text not null, created_at text not null
  );
  create index reply_notice on reply_notices (person);
  create table chat_links (
    id text primary key, person text not null, project text, channel text not null, revision integer not null,
    selection text, conversation text, json text not null
  );
  create index chat_link on chat_links (person);
  `,
  `
  create table organizations (
    id text primary key, slug text not null unique, name text not null, json text not null default '{}',
    entries integer not null default 0, seal text not null default ''
  );
  create table organization_members (
    n integer primary key, organization text not null, person text not null, role text not null,
    status text not null default 'active', joined_at text not null, unique (organization, person)
  );
  create index organization_member_person on organization_members (person);
  create table organization_invites (
    n integer primary key, id text not null unique, organization text not null, email text not null, role text not null,
    inviter text not null, status text not null default 'pending', created_at text not null, expires_at text not null
  );
  create index organization_invite_email on organization_invites (email);
  create table organization_domains (
    n integer primary key, organization text not null, domain text not null, proof text not null, verified_at text,
    unique (organization, domain)
  );
  create table organization_requests (
    organization text not null, month text not null, requests integer not null, primary key (organization, month)
  ) without rowid;
  create table organization_trail (
    organization text not null, seq integer not null, json text not null, seal text not null,
    primary key (organization, seq)
  ) without rowid;
  `,
  `
  create table setup_runs (
    n integer primary key, id text not null unique, environment text not null, key text, state text not null,
    json text not null
  );
  create index setup_run_environment on setup_runs (environment, key);
  create table setup_lines (
    run text not null, n integer not null, stream text not null, text text not null, primary key (run, n)
  ) without rowid;
  `,
  `
  create table kept_artifacts (
    id text primary key, conversation text not null, path text not null, size integer not null, changed_at text not null,
    content text not null
  );
  create index kept_artifact on kept_artifacts (conversation);
  `,
  `
  create table placements (
    n integer primary key, id text not null unique, person text not null, thread text not null, state text not null,
    json text not null
  );
  create index placement_thread on placements (thread);
  create index placement_person on placements (person);
  `,
  `
  create table carts (n integer primary key, id text not null unique, connection text not null, json text not null);
  create index cart_connection on carts (connection);
  `,
  `
  create table invitations (
    n integer primary key, id text not null unique, kind text not null, target text not null, email text not null,
    role text not null, inviter text not null, status text not null, created_at text not null, expires_at text not null
  );
  create index invitation_target on invitations (target);
  create index invitation_email on invitations (email);
  insert into invitations (id, kind, target, email, role, inviter, status, created_at, expires_at)
    select id, 'conversation', conversation, email, role, inviter, iif(status = 'used', 'accepted', status), created_at,
      expires_at from invites order by n;
  insert into invitations (id, kind, target, email, role, inviter, status, created_at, expires_at)
    select id, 'project', project, email, 'member', inviter, status, created_at, expires_at
    from project_invitations order by n;
  insert into invitations (id, kind, target, email, role, inviter, status, created_at, expires_at)
    select id, 'organization', organization, email, role, inviter, status, created_at, expires_at
    from organization_invites order by n;
  drop table invites;
  drop table project_invitations;
  drop table organization_invites;
  `,
  // Nothing that was planned ever ran, so nobody has asked for what it costs.
  `
  create table program_runs (
    conversation text primary key, program text not null, project text not null, root text
  ) without rowid;
  update project_programs set json = json_set(json, '$.status', 'paused') where json ->> '$.status' = 'enabled';
  `,
  `create table connection_keys (connection text primary key, sealed text not null) without rowid`,
]
