/** What pages send of a tool server, and what becomes of it. */
import { z } from '#core/schema.ts'
import { type Answer, problem } from '#engine/http/route.ts'
import { DefinitionFields, isOwnVariable, ownVariableIn } from './definitions.ts'
import { browserServer } from './desktopBrowser.ts'
import { type KeptServer, tokenVariableOf } from './personServers.ts'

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

/** These names belong to others. */
export const isReserved = (name: string) => name === browserServer || /^plugin-\d+-/.test(name)

interface Known {
  name: string
  /** As they are kept. */
  env: Record<string, string> | undefined
  hasSignIn: boolean
}

/** The server with what the body changes. What was given to one place never goes on to another without the person. */
export function changed(
  kept: KeptServer | null,
  body: DefinitionBody,
  { name, env, hasSignIn }: Known,
): KeptServer | Answer<never> {
  const no = (refusal: string) => problem(400, 'invalid_connector', refusal)
  const target = targetOf(kept, body)
  if ((target.command === null) === (target.url === null)) return no('It needs either a command or an address.')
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
  if (kept && JSON.stringify(target) !== JSON.stringify(targetOf(kept, {}))) {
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
    ...target,
    env: env ?? kept?.env ?? {},
    env_headers: headers,
    bearer_token_env_var: bearer,
    enabled_tools: body.enabled_tools ?? kept?.enabled_tools ?? [],
    disabled_tools: body.disabled_tools ?? kept?.disabled_tools ?? [],
    always_allow_tools: body.always_allow_tools ?? kept?.always_allow_tools ?? [],
  }
}

/** Null puts an end to a part, and what isn't named stays. */
function targetOf(kept: KeptServer | null, body: Pick<DefinitionBody, 'command' | 'args' | 'url' | 'transport'>) {
  const pick = <T>(given: T | null | undefined, old: T | null | undefined) =>
    (given === undefined ? old : given) ?? null
  const url = pick(body.url, kept?.url)
  const transport = pick(body.transport, kept?.transport)
  return {
    command: pick(body.command, kept?.command),
    args: pick(body.args, kept?.args) ?? [],
    url,
    transport: url !== null && transport === 'sse' ? ('sse' as const) : null,
  }
}
