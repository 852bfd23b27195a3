import { fields, ok, problem, type Route, text } from '#engine/http/route.ts'
import { addEvents } from '#engine/threads/events.ts'
import { folderGrants, type Grant } from '#engine/threads/grants.ts'
import { loadThread } from '#engine/threads/threads.ts'
import { noThread, now, type ThreadNeeds } from './needs.ts'

/** The key of a grant is a verb, and behind it what the grant is limited to. */
function ruleOf({ key, record }: Grant) {
  const [, verb, subject] = /^(\S+) (.+)$/s.exec(key) ?? []
  return {
    tool: record.tool_name,
    ...(subject && (verb === 'run' ? { command: subject } : { path: subject })),
    action: 'allow',
    layer: 'workspace',
    removal_token: record.grant_id,
  }
}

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
        const rules = store.read((sql) => folderGrants(sql, workspace)).map(ruleOf)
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
