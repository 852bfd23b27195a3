/**
 * The tool by which agents of cloud computers propose carts, as a server in the model context protocol. It answers each
 * request by itself, so there is nothing to keep between them.
 */
import { version } from '#core/version.ts'
import { type Answer, ok, type OpenRoute, problem } from '#platform/http/route.ts'
import type { Carts } from './carts.ts'

export const cartServerPath = '/mcp/shop-cart'

/**
 * The schema only tells agents what to send. Nothing here enforces its limits: `carts.propose`
 * parses the input with `CartProposal`, so the two have to agree.
 */
const tool = {
  name: 'prepare_cart',
  description:
    'Proposes a cart with items of one Shopify shop. The person allows it, opens it in the shop and pays there. Nothing is bought.',
  inputSchema: {
    type: 'object',
    properties: {
      shop: { type: 'string', description: 'The shop’s own host name on the Shopify domain' },
      lines: {
        type: 'array',
        minItems: 1,
        maxItems: 20,
        items: {
          type: 'object',
          properties: {
            variantId: { type: 'string', description: 'As in gid://shopify/ProductVariant/123' },
            quantity: { type: 'integer', minimum: 1, maximum: 99 },
          },
          required: ['variantId', 'quantity'],
          additionalProperties: false,
        },
      },
    },
    required: ['shop', 'lines'],
    additionalProperties: false,
  },
}

const proposed = 'It waits for the person, in Customize, among the connectors of their account.'
const refused = 'This is no cart that could be prepared: look at the shop’s host name and the ids of the items.'

/** `connectionOf`: for which connection the agent works that shows this key. */
export function cartServerRoute(carts: Carts, connectionOf: (key: string) => string | null): OpenRoute {
  // Missing params count as an empty object, so they end as a refusal and not as an exception. A
  // wrong tool name and an unusable cart get the same text, as a result with `isError` and not as
  // a protocol error.
  function call(connection: string, given: unknown) {
    const { name, arguments: input } = (given ?? {}) as { name?: unknown; arguments?: unknown }
    const draft = name === tool.name ? carts.propose(connection, input) : null
    return { content: [{ type: 'text', text: draft ? proposed : refused }], isError: draft === null }
  }

  return {
    open: true,
    method: 'POST',
    path: cartServerPath,
    handle({ headers, body: { id, method, params } }): Answer {
      // The scheme may be in upper or lower case, but the key must be a single run without spaces.
      // A key for which nobody speaks at the moment is refused like one that is unknown.
      const connection = connectionOf(/^Bearer (\S+)$/i.exec(headers.authorization ?? '')?.[1] ?? '')
      if (!connection) return problem(403, 'nobody_speaks')
      // In JSON-RPC a message without an id is a notification and gets no result. This stands
      // after the look at the key, so notifications need one too. An id of null isn't undefined
      // and is answered.
      if (id === undefined) return { status: 202, body: '' }
      const answer = (result: object) => ok({ jsonrpc: '2.0', id, result })
      switch (method) {
        case 'initialize': {
          // The client gets back the protocol version that it named, whatever it is; no other
          // method here depends on it.
          const { protocolVersion } = (params ?? {}) as { protocolVersion?: unknown }
          return answer({ protocolVersion, capabilities: { tools: {} }, serverInfo: { name: 'shop-cart', version } })
        }
        case 'ping':
          return answer({})
        case 'tools/list':
          return answer({ tools: [tool] })
        case 'tools/call':
          return answer(call(connection, params))
        default:
          // An unknown method is an error inside a regular answer, under the id of the request,
          // with the code that JSON-RPC has for this.
          return ok({ jsonrpc: '2.0', id, error: { code: -32601, message: 'There is no such method.' } })
      }
    },
  }
}
