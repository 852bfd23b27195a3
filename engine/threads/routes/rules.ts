import { fields, ok, problem, type Route, type RouteRequest, text } from '#engine/http/route.ts'
import type { Sql } from '#engine/store/sql.ts'
import { folderGrants, type Grant, removeGrant, ruleOf } from '#engine/threads/grants.ts'
import { loadThread } from '#engine/threads/threads.ts'
import { noThread, now, type ThreadNeeds } from './needs.ts'

const listed = ({ key, record }: Grant) => ({
  ...ruleOf(record.tool_name, key),
  action: 'allow',
  layer: 'workspace',
  removal_token: record.grant_id,
})

/**
 * What the person has always allowed in this folder, or in that of the conversation that is named: it may work in another
 * one. It is kept in the store and never in the folder itself, so a folder that comes from a stranger brings no rights
 * along.
 */
export function ruleRoutes({ store, clock, workspace }: ThreadNeeds): Route[] {
  function grantsFor(sql: Sql, { query }: RouteRequest): Grant[] {
    const thread = query.get('thread_id')
    const folder = thread === null ? workspace : loadThread(sql, thread)?.workspace
    return folder === undefined ? [] : folderGrants(sql, folder)
  }

  return [
    {
      method: 'GET',
      path: '/v1/permissions/rules',
      handle(request) {
        const rules = store.read((sql) => grantsFor(sql, request)).map(listed)
        return ok({ status: 'ok', exists: rules.length > 0, rules })
      },
    },
    {
      method: 'POST',
      path: '/v1/permissions/rules/remove',
      async handle(request) {
        const token = text(fields(request.body).token)
        return store.write((sql) => {
          const grant = grantsFor(sql, request).find(({ record }) => record.grant_id === token)
          if (!grant) return problem(404, 'rule_not_found', 'This permission is no longer given.')
          removeGrant(sql, grant, now(clock))
          return ok({ ok: true })
        })
      },
    },
    {
      // Nobody but the person reviews here, so nothing is ever stopped unasked.
      method: 'GET',
      path: '/v1/threads/{id}/vive-dizevi/blocks',
      handle: ({ params: { id = '' } }) =>
        store.read((sql) => loadThread(sql, id)) ? ok({ thread_id: id, blocks: [] }) : noThread(),
    },
  ]
}
