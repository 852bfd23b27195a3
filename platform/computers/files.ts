/** What a message brings along: sent ahead of it, and kept until the computer has it. */
import { randomUUID } from 'node:crypto'
import type { Person } from '#platform/account/people.ts'
import type { Conversation, Conversations } from '#platform/conversations/conversations.ts'
import { notFound, problem, type Route, text } from '#platform/http/route.ts'
import type { Store } from '#platform/store/store.ts'
import type { Computers } from './computers.ts'

interface File {
  id: string
  name: string
  mime: string
  size: number
  /**
   * Base64, just as it was sent; it is decoded only when a computer asks to read it.
   */
  content: string
}

/**
 * Pictures travel inside the message itself, while the rest is named by the path where it lies on
 * the computer.
 */
export interface Brought {
  images: { mime: string; dataBase64: string }[]
  files: string[]
}

export type Files = ReturnType<typeof createFiles>

/**
 * For one message: with 11 refs, bring answers null before it looks any of them up.
 */
const most = 10
const pictures = ['image/png', 'image/jpeg', 'image/gif', 'image/webp']

export interface FilesNeeds {
  store: Store
  conversations: Conversations
  computers: Computers
}

export function createFiles({ store, conversations, computers }: FilesNeeds) {
  const routes: Route[] = [
    {
      method: 'POST',
      path: '/v1/files',
      handle({ person, body }) {
        const name = text(body.name)
        const mime = text(body.mime)
        const { threadId } = (body.origin ?? {}) as { threadId?: unknown }
        if (!name || !mime || typeof body.dataBase64 !== 'string') return problem(422, 'invalid_file')
        const found = conversations.find(text(threadId), person)
        if (!found) return notFound
        const id = `file-${randomUUID()}`
        // Counts the decoded bytes, not the characters: 'aGk=' has 4 characters but gives 2. The
        // computer compares this with the size of the file on its disk, and writes again when they
        // differ.
        const size = Buffer.byteLength(body.dataBase64, 'base64')
        store.run(
          'insert into files values (?, ?, ?, ?, ?, ?, ?)',
          ...[id, person.id, found.conversation.id, name, mime, size, body.dataBase64],
        )
        return { status: 201, body: { file: { id, version: 1 } } }
      },
    },
  ]

  return {
    routes,
    /** Puts them where the agent finds them. Null when one of them isn't theirs, or is for another conversation. */
    bring(refs: unknown, { id: person }: Person, { id: conversation, computer }: Conversation): Brought | null {
      const brought: Brought = { images: [], files: [] }
      // Nothing brought along is fine and gives empty lists; null is kept for refusing.
      if (refs === undefined) return brought
      if (!Array.isArray(refs) || refs.length > most) return null
      for (const ref of refs) {
        // A ref without a fileId is looked up as 'undefined', which matches no row because ids
        // begin with 'file-'.
        const file = store.get<File>(
          'select id, name, mime, size, content from files where id = ? and person = ? and conversation = ?',
          ...[String((ref as { fileId?: unknown } | null)?.fileId), person, conversation],
        )
        if (!file) return null
        const { id, name, mime, size, content } = file
        // Anything but a picture needs the computer to be running, since its path is built from
        // the running machine. Decoding waits inside read, so a file that already lies there in
        // the same size costs none.
        if (pictures.includes(mime)) brought.images.push({ mime, dataBase64: content })
        else
          brought.files.push(computers.bring(computer, { id, name, size, read: () => Buffer.from(content, 'base64') }))
      }
      return brought
    },
  }
}
