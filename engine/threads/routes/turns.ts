/*
 * Takes in what a person says to a conversation as a new turn, and tells later, by the key of that
 * request, what became of the turn. A body is first made into a message or refused. Whatever has
 * to be awaited comes next, and a single write then decides whether a turn may begin. Its work
 * starts only once that write is through.
 */
import { accessSync, constants, realpathSync, statSync } from 'node:fs'
import { Author, turnLines } from '#core/engine/turns.ts'
import { read } from '#core/records/open.ts'
import { answers } from '#engine/http/answers.ts'
import { type Answer, fields, ok, problem, type Route, text } from '#engine/http/route.ts'
import type { TurnRecord } from '#engine/records.ts'
import type { Writing } from '#engine/store/writer.ts'
import { type Message, messageItem } from '#engine/threads/begin.ts'
import { findOperation, keyOf, once } from '#engine/threads/operations.ts'
import { startTurn } from '#engine/threads/startTurn.ts'
import { loadThread, runningIn } from '#engine/threads/threads.ts'
import { loadTurn } from '#engine/threads/turns.ts'
import { isBound } from '#engine/threads/whereabouts.ts'
import { noThread, now, onItsWay, refuseMessage, refuseWhenFull, restoreFolderOf, type ThreadNeeds } from './needs.ts'

const pictures = ['image/png', 'image/jpeg', 'image/gif', 'image/webp']
const mostPictures = 10
const largestPictures = 5_242_880
/** A reader takes no event above 8,388,608 characters, and would ask for it again for ever. */
const largestMessage = 8_200_000

/** The message of a body, or why it can't be taken. */
export function readMessage(body: { prompt?: unknown; images?: unknown; author?: unknown }): Message | Answer<never> {
  const prompt = text(body.prompt) ?? ''
  const given = body.images ?? []
  if (!Array.isArray(given) || given.length > mostPictures) {
    return problem(422, 'invalid_images', `A message takes at most ${mostPictures} pictures.`)
  }
  // Only these two fields are carried on, so whatever else a body says of a picture never gets
  // into the message.
  const images = given.map((one) => fields(one)).map(({ mime, dataBase64 }) => ({ mime, dataBase64 }))
  if (!images.every(isPicture)) {
    return problem(422, 'invalid_images', 'A picture has to be a PNG, JPEG, GIF or WebP.')
  }
  // Four characters of Base64 hold three bytes, but padding makes this count up to two bytes too
  // high for each picture: `QQ==` counts as 3 and holds 1. The allowance of 20 bytes keeps
  // pictures of exactly the largest size from being refused for their padding.
  if (
    images.reduce((sum, { dataBase64 }) => sum + (dataBase64.length * 3) / 4, 0) >
    largestPictures + 2 * mostPictures
  ) {
    return problem(413, 'images_too_large', 'The pictures of a message may have 5 MB together.')
  }
  // Pictures alone are enough for a message; spaces alone are not.
  if (!prompt.trim() && !images.length) return problem(422, 'empty_message', 'The message is empty.')
  const author = read(Author, body.author)
  const message = { prompt, images, ...(author && { author }) }
  // Measured as JSON and not by the prompt's length, since each quote and line end takes two
  // characters there.
  if (JSON.stringify(messageItem('', message, '')).length > largestMessage) {
    return problem(413, 'message_too_long', 'The message is too long.')
  }
  return message
}

/**
 * Looks at the form alone, not at what the bytes show. An empty text fails because the pattern
 * wants at least one character, and `QQ=` fails because its length is no multiple of four. The sum
 * of sizes in `readMessage` relies on this form.
 */
const isPicture = (one: { mime: unknown; dataBase64: unknown }): one is Message['images'][number] =>
  pictures.includes(one.mime as string) &&
  typeof one.dataBase64 === 'string' &&
  /^[A-Za-z0-9+/]+={0,2}$/.test(one.dataBase64) &&
  one.dataBase64.length % 4 === 0

/** The folder with all links resolved; false when it isn't there, or can't be read. */
export function findFolder(path: string | undefined): string | null | false {
  // Null means that the conversation has no folder, which is fine for a turn; false means that it
  // has one that can't be used.
  if (path === undefined) return null
  try {
    const real = realpathSync(path)
    // Throws unless the folder can be both listed and entered, which ends in the same false as a
    // path that doesn't exist.
    accessSync(real, constants.R_OK | constants.X_OK)
    return statSync(real).isDirectory() && real
  } catch {
    return false
  }
}

export const turnBody = (turn: TurnRecord) => ({ ...turn, turn })

export function turnRoutes({ store, clock, runner, catalog, hooks, restoreFolder }: ThreadNeeds): Route[] {
  return answers(turnLines, {
    async 'POST /v1/threads/{id}/turns'({ params: { id }, body, headers }) {
      const message = readMessage(body)
      // A message has no `status`, so this tells a refusal from it.
      if ('status' in message) return message
      const key = keyOf({ headers, body })
      const refusal = await refuseMessage({ store, hooks }, { deed: 'turn', key, thread: id, prompt: message.prompt })
      if (refusal) return refusal
      const noFolder = await restoreFolderOf({ store, restoreFolder }, id)
      // Stays without effect unless the write below really begins a turn, so it can be called
      // after every answer.
      let start = () => {}
      const usual = catalog.forNewThreads()
      const begin = (sql: Writing) =>
        once(sql, 'turn', key, id, () => {
          // All of this is looked up inside the write, since the conversation may have changed
          // while the hooks and the folder were awaited.
          const thread = loadThread(sql, id)
          if (!thread) return noThread()
          if (isBound(sql, id)) return onItsWay()
          if (runningIn(sql, id)) return problem(409, 'thread_running', 'This conversation is still working.')
          const workspace = findFolder(thread.workspace)
          if (workspace === false) return noFolder
          const effort = text(body.reasoning_effort) ?? null
          const started = startTurn(sql, thread, message, { store, runner, usual, workspace, effort }, now(clock))
          if (!started) return noThread()
          // Kept and not called here: the runner must only get a turn that the store already
          // holds, and this write can still fail.
          start = started.go
          return ok<{ turn: TurnRecord }>({ turn: started.turn })
        })
      try {
        store.enter()
        const answer = await store.write(begin)
        start()
        return answer
      } catch (error) {
        return refuseWhenFull(error)
      }
    },
    'GET /v1/threads/{id}/turn-operations/{key}': ({ params: { id, key } }) =>
      store.read((sql) => {
        // Who was never answered knows the key, but perhaps no longer whether it began a turn or went into one.
        const known = findOperation(sql, 'turn', key) ?? findOperation(sql, 'steer', key)
        // A key that was used in another conversation counts as unknown here.
        const turn = known?.thread === id && (known.answer.body as { turn: TurnRecord }).turn
        // The kept answer shows the turn as it was when it began, so its present state is loaded
        // anew.
        const current = turn && loadTurn(sql, id, turn.id)
        return current ? ok(turnBody(current)) : problem(404, 'operation_not_found', 'Nothing was said under this key.')
      }),
  })
}
