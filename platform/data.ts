/** Everything that the platform knows. It lives in memory; what must last also stands in one file, written whole. */
import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import type { Repository } from './maintainer/repositories.ts'

export interface Person {
  id: string
  name: string
  email: string
  org?: string
  preferences: { productTelemetryEnabled: boolean }
  deletion?: { status: 'scheduled' | 'canceled'; hardDeleteAt?: string }
}

/** A computer on which a person is signed in. Keys are kept as digests only. */
export interface Session {
  id: string
  person: string
  device: string
  access: string
  accessUntil: number
  refresh: string
  refreshUntil: number
  /** The refresh key before this one. It still counts as long as nobody has used what came after it. */
  before?: string
}

export type Role = 'owner' | 'can_approve' | 'member' | 'viewer'

export interface Member {
  person: string
  role: Role
  invitedBy?: string
}

export interface Invite {
  /** Whoever knows it may look at the invitation. */
  id: string
  email: string
  role: Exclude<Role, 'owner'>
  by: string
  status: 'pending' | 'revoked' | 'used'
  createdAt: string
  expiresAt: string
}

/** What happened in a shared conversation, numbered from 1. */
export interface Envelope {
  cursor: number
  previous_cursor: number | null
  membership_revision: number
  source: 'engine' | 'platform'
  event: unknown
  actor?: { id: string; name: string }
}

export interface Conversation {
  id: string
  title: string
  preview: string
  updatedAt: string
  archivedAt: string | null
  computer: string
  /** Rises whenever people or roles change. */
  revision: number
  members: Member[]
  invites: Invite[]
  envelopes: Envelope[]
  /** What its agent has done, as an Engine says it. */
  work: { seq: number; turns: Turn[]; items: Item[] }
}

export interface Turn {
  id: string
  thread_id: string
  status: 'in_progress' | 'completed' | 'interrupted'
  item_ids: string[]
  input_summary: string
  author: { id: string; name: string }
  created_at: string
  started_at: string
  ended_at?: string
}

export interface Item {
  id: string
  turn_id: string
  kind: 'user_message' | 'agent_message'
  status: 'in_progress' | 'completed' | 'interrupted'
  summary: string
  detail: string
  started_at: string
  ended_at?: string
}

export interface Upload {
  id: string
  version: number
  person: string
  name: string
  mime: string
  size: number
}

export interface Data {
  people: Person[]
  sessions: Session[]
  conversations: Conversation[]
  uploads: Upload[]
  /** Those that the agent looks after. */
  repositories: Repository[]
}

export interface Kept extends Data {
  /** Writes it all down. Whoever has changed something calls this before answering. */
  save(): void
}

const someone = (id: string, name: string, org?: string): Person => ({
  id,
  name,
  email: `${id}@ridavuz.test`,
  ...(org && { org }),
  preferences: { productTelemetryEnabled: true },
})

const first = (): Data => ({
  people: [
    someone('mira', 'Mira Okafor', 'Harbour Works'),
    someone('jonas', 'Jonas Lindqvist'),
    someone('yuki', 'Yuki Tanabe'),
  ],
  sessions: [],
  conversations: [],
  uploads: [],
  repositories: [],
})

/** Without a file nothing outlives the process. */
export function keepData(file: string | null): Kept {
  const data: Data = { ...first(), ...read(file) }
  return Object.assign(data, {
    save() {
      if (!file) return
      mkdirSync(dirname(file), { recursive: true, mode: 0o700 })
      writeFileSync(`${file}.new`, JSON.stringify(data), { mode: 0o600 })
      renameSync(`${file}.new`, file)
    },
  })
}

function read(file: string | null): Partial<Data> {
  try {
    return file ? (JSON.parse(readFileSync(file, 'utf8')) as Data) : {}
  } catch {
    return {}
  }
}

export function findPerson({ people }: Data, id: string) {
  return people.find((person) => person.id === id) ?? null
}

/** The person of that name; somebody new when nobody has it. */
export function personNamed(data: Kept, name: string): Person {
  const known = data.people.find((person) => person.name.toLowerCase() === name.toLowerCase())
  if (known) return known
  const plain = name
    .normalize('NFKD')
    .replace(/\p{M}/gu, '')
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-+|-+$/g, '')
    .slice(0, 40)
  let id = plain || 'person'
  for (let more = 2; findPerson(data, id); more++) id = `${plain || 'person'}-${more}`
  const made = someone(id, name)
  data.people.push(made)
  data.save()
  return made
}
