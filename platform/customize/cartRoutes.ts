/** The carts that agents have proposed to a person, and what the person says to each. */
import { notFound, ok, problem, type Route } from '#platform/http/route.ts'
import type { Carts } from './carts.ts'
import type { Connections, ConnectionsNeeds } from './connections.ts'
import { forbidden } from './connectorRoutes.ts'

const path = '/api/plugins/shop-cart/{id}/drafts'

export function cartRoutes(
  carts: Carts,
  { connections, mayConnect }: Pick<ConnectionsNeeds, 'mayConnect'> & { connections: Connections },
): Route[] {
  return [
    {
      method: 'GET',
      path,
      // The connection is loaded by person and id together, so somebody else's id gets the same
      // 404 as one that doesn't exist.
      handle({ person, params: { id = '' } }) {
        return connections.load(person, id) ? ok({ drafts: carts.of(id) }) : notFound
      },
    },
    {
      method: 'POST',
      path: `${path}/{draft}/decision`,
      handle({ person, params: { id = '', draft = '' }, body: { decision, digest } }) {
        const connection = connections.load(person, id)
        if (!connection) return notFound
        // Carts that wait outlast what an organization allows.
        if (decision === 'approved' && !mayConnect(person, connection.connectorId)) return forbidden
        if (decision !== 'approved' && decision !== 'denied') return problem(422, 'invalid_decision')
        // This answers 409 for an unknown draft, for one that is already decided and for a digest
        // other than the stored one. A second click on the same cart thus changes nothing.
        if (!carts.decide(id, draft, digest, decision)) return problem(409, 'cart_changed')
        // The shop is asked without this answer waiting for it. An approved cart is reported as
        // `approved` here, and the list shows it as `completed` or `failed` later.
        return ok({ id: draft, status: decision, digest })
      },
    },
  ]
}
