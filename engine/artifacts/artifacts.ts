/** The pictures that tools return. They lie in the store and go with their conversation. */
import { createHash } from 'node:crypto'
import { ATTACHMENT_LIMITS, imageTypeOf } from '#core/records/images.ts'
import type { ArtifactRecord } from '#engine/records.ts'
import type { Sql } from '#engine/store/sql.ts'

interface Picture {
  record: ArtifactRecord
  /** In base64. */
  content: string
}

interface PlaceInThread {
  threadId: string
  turnId: string
}

/** Null for what is no picture, whatever the tool says, and for one that no page would show. */
export function pictureOf({ dataBase64 }: { dataBase64: string }, item: string): Picture | null {
  const bytes = Buffer.from(dataBase64, 'base64')
  const type = imageTypeOf(bytes.toString('latin1', 0, 12))
  if (!type || bytes.length > ATTACHMENT_LIMITS.bytes) return null
  const revision = createHash('sha256').update(bytes).digest('hex')
  const id = `art_image_${revision}`
  const record: ArtifactRecord = {
    ...{ id, item_id: item, kind: 'media', source: 'tool_media', path: `artifacts/${id}.image`, revision },
    ...{ content_type: type, size: bytes.length },
  }
  return { record, content: bytes.toString('base64') }
}

/** The same picture is kept once in a turn. */
export function keepPictures(sql: Sql, { threadId, turnId }: PlaceInThread, pictures: readonly Picture[]) {
  for (const { record, content } of pictures) {
    sql.run(
      'insert or ignore into artifacts (thread, turn, id, content) values (?, ?, ?, ?)',
      ...[threadId, turnId, record.id, content],
    )
  }
}

export const copyPictures = (sql: Sql, from: string, { threadId, turnId }: PlaceInThread) =>
  sql.run(
    'insert into artifacts (thread, turn, id, content) select ?, ?, id, content from artifacts where turn = ? order by n',
    ...[threadId, turnId, from],
  )

export const loadPicture = (sql: Sql, thread: string, turn: string, id: string): Buffer | null => {
  const row = sql.get<{ content: string }>(
    'select content from artifacts where thread = ? and turn = ? and id = ?',
    ...[thread, turn, id],
  )
  return row ? Buffer.from(row.content, 'base64') : null
}
