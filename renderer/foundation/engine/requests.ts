/** Asking the Engine. What can't be asked or isn't answered is null: none of its clients throws. */
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { RequestEnvelope } from '#core/records/requests.ts'
import type { z } from '#core/schema.ts'
import { type Answer, isDone } from '#renderer/foundation/failure/failure.ts'
import { read } from '#renderer/foundation/wire/fields.ts'

/** One object for a page: what is known of its Engine is remembered by it. */
export type EngineHost = Pick<HostApi, 'request'>

export type EngineRequest = Omit<RequestEnvelope, 'target'>

export async function askEngine(host: EngineHost, request: EngineRequest): Promise<Answer> {
  try {
    return await host.request({ target: 'engine', ...request })
  } catch {
    return null
  }
}

/** `folder` is the one that the window is believed to show; from another one comes no answer. */
export const getEngine = (host: EngineHost, path: string, folder?: string | null): Promise<Answer> =>
  askEngine(host, { method: 'GET', path, ...(folder !== undefined && { expectedWorkspace: folder }) })

/** The answer's body, if it says yes and is what it should be. */
export const readAnswer = <Schema extends z.ZodType>(schema: Schema, answer: Answer): z.output<Schema> | null =>
  answer && isDone(answer) ? read(schema, answer.body) : null

/** The first line of what a program says, short enough for a person. */
export const firstLine = (text: string | null | undefined): string | null =>
  /^.*/
    .exec(text?.trim() ?? '')?.[0]
    .trim()
    .slice(0, 280) || null
