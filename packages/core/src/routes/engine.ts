/**
 * What pages may ask of the Engine beyond the lines of its table (`engine/table.ts`): routes that nobody has built yet, each
 * path with its methods. `{id}` stands for one segment. Who builds one takes it from here and gives it a line there.
 */
export const engineRoutes = {
  // Threads
  '/v1/goals': 'GET',
  '/v1/threads/{id}/notices': 'GET',
  '/v1/threads/{id}/resume': 'POST',
  '/v1/threads/{id}/reviews': 'POST',

  // Commands and jobs
  '/v1/threads/{id}/commands/{id}': 'GET',
  '/v1/threads/{id}/jobs/{id}': 'GET',

  // Sessions
  '/v1/sessions': 'GET',

  // Voice
  '/v1/voice/control': 'POST',
  '/v1/voice/dictate': 'POST',
  '/v1/voice/send': 'POST',

  // Plugins
  '/v1/apps/marketplaces/{id}': 'GET',
  '/v1/apps/plugins/bmh/preview': 'POST',
  '/v1/apps/plugins/import/bmh/preview': 'POST',
  '/v1/apps/plugins/{id}/restage': 'POST',
  '/v1/apps/plugins/{id}/ui': 'GET',

  // Constitution
  '/v1/constitution': 'GET',

  // Fleet
  '/v1/fleet/runs/{id}/receipts/{id}': 'GET',
  '/v1/fleet/workers/{id}': 'GET',
}
