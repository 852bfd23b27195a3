/** What conversations know of computers: each has one of its own, made from one of its owner's environments. */
import type { Workplace } from '#platform/conversations/routes.ts'
import type { Environments } from '#platform/environments/environments.ts'
import { isBranch } from '#platform/environments/form.ts'
import { problem, refuse, text } from '#platform/http/route.ts'
import type { Organizations } from '#platform/organizations/organizations.ts'
import type { Computers } from './computers.ts'
import type { createOperations } from './operations.ts'
import type { Talk } from './talk.ts'

export interface WorkplaceNeeds {
  environments: Environments
  computers: Computers
  talk: Talk
  operations: ReturnType<typeof createOperations>
  organizations: Organizations
}

/**
 * Spreads the given operations and adds what needs environments and organizations. A conversation
 * carries only its computer's id, so the rest is looked up from that.
 */
export function createWorkplace({
  environments,
  computers,
  talk,
  operations,
  organizations,
}: WorkplaceNeeds): Workplace {
  return {
    ...operations,
    add(owner, wanted) {
      const { environmentId, branch } = (wanted ?? {}) as Record<string, unknown>
      // With no environment named, the owner's default one is taken. With neither, `id` stays
      // undefined and the answer is the 404 below.
      const id = text(environmentId) ?? environments.of(owner).find(({ is_default }) => is_default)?.id
      const environment = id === undefined ? null : environments.load(id, owner)
      if (!environment || environment.archived)
        return refuse(404, 'environment_not_found', 'There is no cloud environment for it.')
      const own = text(branch) ?? null
      if (own !== null && !isBranch(own)) return problem(422, 'environment_repository_invalid')
      // Asked only once the environment and branch have proved right, so a wrong request hears
      // about itself first.
      const refusal = organizations.refuseComputer(owner)
      if (refusal) return refusal
      return computers.add(owner, { environment: environment.id, branch: own })
    },
    isWorking: ({ id }) => talk.isWorking(id),
    // The talk ends before its computer goes. The removal isn't awaited, so the caller goes on
    // while it may still be under way.
    remove({ id, computer }) {
      talk.end(id)
      void computers.remove(computer)
    },
    environmentOf({ computer }) {
      // If the computer can't be loaded, `environment` is undefined, nothing is looked up and the
      // answer is null.
      const { owner = '', environment } = computers.load(computer) ?? {}
      const found = environment && environments.load(environment, { id: owner })
      return found ? { name: found.name } : null
    },
  }
}
