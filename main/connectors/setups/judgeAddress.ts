/** Connectors that are services elsewhere. */
import { maskedAddress } from '#core/secrets/address.ts'
import type { Notes } from './notes.ts'
import type { Description } from './shapes.ts'
import type { CarriedServer, Target } from './target.ts'
import {
  bearerIn,
  expandSetupValue,
  isPrompted,
  isVariable,
  readPairs,
  type SetupContext,
  variableIn,
} from './values.ts'

const headerName = /^[A-Za-z\d-]{1,128}$/

/** A key in it doesn't make it another place, and the Engine doesn't tell it. */
export const addressFingerprint = (url: string) =>
  `u:${maskedAddress((URL.parse(url)?.href ?? url.trim()).replace(/\/$/, ''))}`

/**
 * Returns early with an empty server when the address can't be used. The note added there blocks,
 * so the empty server is never carried over.
 */
export function judgeAddress(description: Description, notes: Notes, context: SetupContext): Target {
  const kind = description.isSse ? 'sse' : 'http'
  const nothing: Target = { kind, target: '', fingerprint: null, server: {} }
  if (typeof description.url !== 'string') {
    notes.add('unknown_shape')
    return nothing
  }
  // As it is written: that is how a service that we know is recognised.
  const url = expandSetupValue(description.url.trim(), context)
  // Control characters are refused before parsing, because the URL parser drops tabs and line
  // breaks without a word. A '${' that is still there after expansion is a variable that nothing
  // filled in.
  const parsed = /^\P{Cc}{1,2048}$/u.test(url) && !url.includes('${') ? URL.parse(url) : null
  if (!parsed || !/^https?:$/.test(parsed.protocol) || parsed.username || parsed.password) {
    notes.add(isPrompted(url) ? 'prompted_value' : 'invalid_target')
    return nothing
  }
  return {
    kind,
    target: `${maskedAddress(parsed.origin + parsed.pathname)}${parsed.search && '?••••'}`,
    fingerprint: addressFingerprint(url),
    server: { url, ...(kind === 'sse' && { transport: kind }), ...headersOf(description, notes, context) },
  }
}

/** The Engine reads headers from variables alone, so that no secret lies in its settings. */
function headersOf(description: Description, notes: Notes, context: SetupContext): CarriedServer {
  const { headers, variableHeaders, bearerVariable: bearer = null } = description
  const [values, variables] = [readPairs(headers), readPairs(variableHeaders)]
  if (!values || !variables || (bearer !== null && typeof bearer !== 'string')) {
    notes.add('unknown_shape')
    return {}
  }
  const carried: Record<string, string> = {}
  let token: string | null = null
  // Passes on the name of the variable and notes it. Its value isn't read.
  function refer(variable: string) {
    notes.add('env_reference', variable)
    return variable
  }
  if (bearer !== null && isVariable(bearer)) token = refer(bearer)
  for (const [name, variable] of variables) {
    if (headerName.test(name) && isVariable(variable)) carried[name] = refer(variable)
    else notes.add('unknown_shape')
  }
  // Runs after the headers given as variables, so a variable found here replaces one of the same
  // name, and an Authorization header replaces the token from above.
  for (const [name, text] of values) {
    const value = expandSetupValue(text, context)
    // 'Bearer ${KEY}' is carried as the name KEY for the token. 'bearer abc' has its token in
    // clear, which is left behind with a note that one is needed. That note doesn't block, while
    // any other fixed header does.
    const credential = /^authorization$/i.test(name) ? bearerIn(value) : null
    const variable = variableIn(credential ?? value)
    if (!headerName.test(name)) notes.add('unknown_shape')
    else if (isPrompted(value) || (variable && !isVariable(variable))) notes.add('prompted_value', name)
    else if (variable && credential) token = refer(variable)
    else if (variable) carried[name] = refer(variable)
    else if (credential) notes.add('token_needed')
    else notes.add('fixed_header', name)
  }
  return {
    ...(Object.keys(carried).length > 0 && { env_headers: carried }),
    ...(token !== null && { bearer_token_env_var: token }),
  }
}
