import { permissionLines } from '#core/engine/permissions.ts'
import { answers, type Query } from '#engine/http/answers.ts'
import { ok, problem, type Route } from '#engine/http/route.ts'
import type { Sql } from '#engine/store/sql.ts'
import { folderGrants, type Grant, removeGrant, ruleInWords } from '#engine/threads/grants.ts'
import { loadThread } from '#engine/threads/threads.ts'
import { now, type ThreadNeeds } from './needs.ts'

const listed = ({ key, record }: Grant) => ({
  ...ruleInWords(record.tool_name, key),
  action: 'allow',
  layer: 'workspace',
  removal_token: record.grant_id,
})

/**
 * What the person has always allowed in this folder, or in that of the conversation that is named: it may work in another
 * one. What counts is in the store and never in the folder itself, so a folder that comes from a stranger brings no rights
 * along.
 */
export function ruleRoutes({ store, clock, workspace, rulesChanged }: ThreadNeeds): Route[] {
  function grantsFor(sql: Sql, query: Query<'thread_id'>): Grant[] {
    const thread = query.get('thread_id')
    const folder = thread === null ? workspace : loadThread(sql, thread)?.workspace
    return folder === undefined ? [] : folderGrants(sql, folder)
  }

  return answers(permissionLines, {
    'GET /v1/permissions/rules'({ query }) {
      const rules = store.read((sql) => grantsFor(sql, query)).map(listed)
      return ok({ status: 'ok', exists: rules.length > 0, rules })
    },
    'POST /v1/permissions/rules/remove': ({ query, body: { token } }) =>
      store.write((sql) => {
        const grant = grantsFor(sql, query).find(({ record }) => record.grant_id === token)
        if (!grant) return problem(404, 'rule_not_found', 'This permission is no longer given.')
        removeGrant(sql, grant, now(clock))
        rulesChanged(grant.workspace)
        return ok({ ok: true })
      }),
  })
}
