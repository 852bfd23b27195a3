/** The tool by which agents of cloud computers propose carts. */
import type { Carts } from './carts.ts'
import { type Tools, words } from './toolServer.ts'

/**
 * The same declaration stands in cartServer.ts, and a change to one doesn't reach the other. The
 * limits are for the agent to read; `carts.propose` does the checking.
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

/**
 * The connection is fixed when the tools are made, so nothing in an agent's input can put a cart
 * under another one.
 */
export const cartTools = (carts: Carts, connection: string): Tools => ({
  list: () => [tool],
  call(name, input) {
    // Another tool name never reaches `carts`. A draft that comes back is already saved and waits
    // for approval, while null means that nothing was saved.
    const draft = name === tool.name ? carts.propose(connection, input) : null
    return words(draft ? proposed : refused, draft === null)
  },
})
