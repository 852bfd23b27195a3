/** What pages send of a tool server, and what becomes of it. */
import { z } from '#core/schema.ts'
import type { Box } from '#engine/account/box.ts'
import { type Answer, problem } from '#engine/http/route.ts'
import { DefinitionFields, isOwnVariable, ownVariableIn } from './definitions.ts'
import { browserServer } from './desktopBrowser.ts'
import { serverPart } from './names.ts'
import { type KeptServer, tokenVariableOf } from './personServers.ts'
import { type KeptTarget, keepTarget, openTarget } from './target.ts'

const { command, args, url, transport, env, headers } = DefinitionFields.shape
const variable = z.string().regex(/^[A-Za-z_]\w*$/, 'is no name of a variable')
const tools = z.array(z.string().min(1).max(200), 'has to be a list').max(5000).optional()

const Body = z.object({
  ...{ command, args, url, transport },
  env: env.unwrap().unwrap().optional(),
  env_headers: headers.unwrap().unwrap().optional(),
  bearer_token_env_var: variable.nullish(),
  enabled_tools: tools,
  disabled_tools: tools,
  always_allow_tools: tools,
})
export type DefinitionBody = z.infer<typeof Body>

export function isDefinition(given: unknown): { definition: DefinitionBody } | { refusal: string } {
  const read = Body.safeParse(given)
  if (read.success) return { definition: read.data }
  const { path, message } = read.error.issues[0]!
  return { refusal: `${path.join('.')} ${message}.` }
}

/** These names belong to others, also where they are written as the agent has them. */
export function isReserved(name: string) {
  const written = serverPart(name).toLowerCase()
  return written === browserServer || /^plugin-\d+-/.test(written)
}

interface Known {
  name: string
  /** As they are kept. */
  env: Record<string, string> | undefined
  place: Place
  hasSignIn: boolean
}

/** Where it leads, as it is kept. */
export interface Place extends KeptTarget, Pick<KeptServer, 'command' | 'transport'> {
  hasMoved: boolean
}

/** The server with what the body changes. What was given to one place never goes on to another without the person. */
export function changed(
  kept: KeptServer | null,
  body: DefinitionBody,
  { name, env, place: { hasMoved, ...place }, hasSignIn }: Known,
): KeptServer | Answer<never> {
  const no = (refusal: string) => problem(400, 'invalid_connector', refusal)
  if ((place.command === null) === (place.url === null)) return no('It needs either a command or an address.')
  const token = body.bearer_token_env_var
  const bearer = token === undefined ? (kept?.bearer_token_env_var ?? null) : token
  const headers = body.env_headers ?? kept?.env_headers ?? {}
  const own =
    ownVariableIn({ env: body.env ?? {}, headers: {} }) ??
    [...Object.values(headers), ...(bearer === tokenVariableOf(name) ? [] : [bearer ?? ''])].find(isOwnVariable)
  if (own) return no(`${own} belongs to Ridavuz itself, so no connector gets it.`)
  if (Object.values(headers).some((value) => !variable.safeParse(value).success)) {
    return no('A header is read from a variable, so give the name of one.')
  }
  if (kept && hasMoved) {
    const keeps =
      hasSignIn ||
      (bearer !== null && token === undefined) ||
      (Object.keys(kept.env).length > 0 && !env) ||
      (Object.keys(kept.env_headers).length > 0 && !body.env_headers)
    if (keeps) {
      return problem(409, 'credentials_stay', 'What you gave to this connector can’t go on to another place.')
    }
  }
  return {
    enabled: kept?.enabled ?? false,
    ...place,
    env: env ?? kept?.env ?? {},
    env_headers: headers,
    bearer_token_env_var: bearer,
    enabled_tools: body.enabled_tools ?? kept?.enabled_tools ?? [],
    disabled_tools: body.disabled_tools ?? kept?.disabled_tools ?? [],
    always_allow_tools: body.always_allow_tools ?? kept?.always_allow_tools ?? [],
  }
}

/** Null puts an end to a part, and what isn't named stays. Rejects when the keyring is away, and it is needed. */
export async function placeFrom(kept: KeptServer | null, body: DefinitionBody, box: Box): Promise<Place> {
  const isNamed = [body.command, body.args, body.url, body.transport].some((part) => part !== undefined)
  if (kept && !isNamed) {
    const { command, args, url, transport, sealed_target } = kept
    return { command, args, url, transport, sealed_target, hasMoved: false }
  }
  const pick = <T>(given: T | null | undefined, old: T | null | undefined) =>
    (given === undefined ? old : given) ?? null
  const before = kept && { ...kept, ...(await openTarget(kept, box)) }
  const command = pick(body.command, before?.command)
  const args = pick(body.args, before?.args) ?? []
  const url = pick(body.url, before?.url)
  const transport = url !== null && pick(body.transport, before?.transport) === 'sse' ? 'sse' : null
  const place = [command, args, url, transport]
  const hasMoved =
    JSON.stringify(place) !== JSON.stringify([before?.command, before?.args, before?.url, before?.transport])
  return { command, transport, ...(await keepTarget({ args, url }, box)), hasMoved }
}
