import { fields, ok, problem, type Route, text } from '#engine/http/route.ts'
import { addEvents } from '#engine/threads/events.ts'
import { folderGrants, type Grant, ruleOf } from '#engine/threads/grants.ts'
import { loadThread } from '#engine/threads/threads.ts'
import { noThread, now, type ThreadNeeds } from './needs.ts'

const listed = ({ key, record }: Grant) => ({
  ...ruleOf(record.tool_name, key),
  action: 'allow',
  layer: 'workspace',
  removal_token: record.grant_id,
})

/**
 * What the person has always allowed in this folder. It is kept in the store and never in the folder itself, so a folder
 * that comes from a stranger brings no rights along.
 */
export function ruleRoutes({ store, clock, workspace }: ThreadNeeds): Route[] {
  return [
    {
      method: 'GET',
      path: '/v1/permissions/rules',
      handle() {
        const rules = store.read((sql) => folderGrants(sql, workspace)).map(listed)
        return ok({ status: 'ok', exists: rules.length > 0, rules })
      },
    },
    {
      method: 'POST',
      path: '/v1/permissions/rules/remove',
      async handle({ body }) {
        const token = text(fields(body).token)
        const removed = await store.write((sql) => {
          const grant = folderGrants(sql, workspace).find(({ record }) => record.grant_id === token)
          if (!grant) return null
          sql.run('delete from grants where id = ?', grant.record.grant_id)
          const event = { event: 'approval.grant_revoked', payload: { grant: grant.record } }
          if (loadThread(sql, grant.thread)) addEvents(sql, grant.thread, [event], now(clock))
          return grant
        })
        if (!removed) return problem(404, 'rule_not_found', 'This permission is no longer given.')
        store.changes.tell(removed.thread)
        return ok({ ok: true })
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
