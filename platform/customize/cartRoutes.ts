/** The carts that agents have proposed to a person, and what the person says to each. */
import { notFound, ok, problem, type Route } from '#platform/http/route.ts'
import type { Carts } from './carts.ts'
import type { Connections } from './connections.ts'

const path = '/api/plugins/shop-cart/{id}/drafts'

export function cartRoutes(carts: Carts, connections: Connections): Route[] {
  return [
    {
      method: 'GET',
      path,
      handle({ person, params: { id = '' } }) {
        return connections.load(person, id) ? ok({ drafts: carts.of(id) }) : notFound
      },
    },
    {
      method: 'POST',
      path: `${path}/{draft}/decision`,
      handle({ person, params: { id = '', draft = '' }, body: { decision, digest } }) {
        if (!connections.load(person, id)) return notFound
        if (decision !== 'approved' && decision !== 'denied') return problem(422, 'invalid_decision')
        if (!carts.decide(id, draft, digest, decision)) return problem(409, 'cart_changed')
        return ok({ id: draft, status: decision, digest })
      },
    },
  ]
}
