/** Shows a platform on this computer that a sign-in is begun by one of its person's own programs. */
export const entryHeader = 'x-ridavuz-entry'

/** What pages may ask of the platform: each path with its methods. `{id}` stands for one segment. */
export const platformRoutes = {
  // Person, files and providers
  '/api/launch': 'GET',
  '/api/me': 'GET',
  '/api/me/preferences': 'PATCH',
  '/api/model-providers': 'GET',
  '/api/support/cases': 'POST',
  '/v1/files': 'POST',

  // Plugins and connectors
  '/api/connectors/installations': 'POST',
  '/api/connectors/installations/{id}': 'PATCH',
  '/api/connectors/installations/{id}/oauth/callback': 'POST',
  '/api/connectors/installations/{id}/oauth/start': 'POST',
  '/api/connectors/installations/{id}/verify': 'POST',
  '/api/plugins': 'GET',
  '/api/plugins/mcp-registry': 'GET',
  '/api/plugins/saved': 'GET',
  '/api/plugins/saved/{id}': 'PUT DELETE',
  '/api/plugins/shop-cart/{id}/drafts': 'GET',
  '/api/plugins/shop-cart/{id}/drafts/{id}/decision': 'POST',

  // Data export and deletion
  '/api/data/delete-account': 'GET',
  '/api/data/export': 'GET',

  // Cloud computers and waitlist
  '/api/computers': 'GET',
  '/api/computers/{id}': 'DELETE',
  '/api/computers/{id}/pause': 'POST',
  '/api/computers/{id}/start': 'POST',
  '/api/computers/{id}/usage': 'GET',
  '/api/local-runners': 'GET',
  '/api/waitlist': 'GET POST',

  // Shared threads and invites
  '/v1/invites': 'GET',
  '/v1/invites/{id}': 'GET',
  '/v1/invites/{id}/join': 'POST',
  '/v1/threads': 'POST',
  '/v1/threads/summary': 'GET',
  '/v1/threads/{id}': 'GET PATCH DELETE',
  '/v1/threads/{id}/computer': 'GET POST',
  '/v1/threads/{id}/envelopes': 'GET',
  '/v1/threads/{id}/invites/{id}': 'DELETE',
  '/v1/threads/{id}/people': 'GET POST',
  '/v1/threads/{id}/people/{id}': 'PATCH DELETE',
  '/v1/threads/{id}/presence': 'GET POST',
  '/v1/work/account': 'GET',

  // Environments and code host
  '/api/environments': 'GET POST',
  '/api/environments/setup-proposal': 'GET',
  '/api/environments/{id}': 'PATCH',
  '/api/environments/{id}/archive': 'POST',
  '/api/environments/{id}/default': 'POST',
  '/api/environments/{id}/setup-tests': 'GET POST',
  '/api/environments/{id}/setup-tests/{id}': 'GET',
  '/api/integrations/github/bindings': 'GET POST',
  '/api/integrations/github/installations/repositories': 'GET',

  // Repositories that are looked after
  '/api/maintainer/repositories': 'GET',
  '/api/maintainer/repositories/{id}': 'PATCH',
  '/api/maintainer/repositories/{id}/limit': 'PUT',
  '/api/maintainer/repositories/{id}/tickets': 'GET',
  '/api/maintainer/tickets/{id}/allowance': 'POST',
  '/api/maintainer/tickets/{id}/stop': 'POST',

  // Organizations and policy
  '/api/organizations': 'GET',
  '/api/organizations/{id}': 'GET',
  '/api/organizations/{id}/audit': 'GET',
  '/api/organizations/{id}/audit/verify': 'GET',
  '/api/organizations/{id}/connector-policy': 'GET PUT',
  '/api/organizations/{id}/domains': 'GET POST',
  '/api/organizations/{id}/domains/{id}': 'DELETE',
  '/api/organizations/{id}/domains/{id}/verify': 'POST',
  '/api/organizations/{id}/internet-policy': 'GET PUT',
  '/api/organizations/{id}/invitations': 'GET POST',
  '/api/organizations/{id}/invitations/{id}': 'DELETE',
  '/api/organizations/{id}/members': 'GET',
  '/api/organizations/{id}/members/{id}': 'PATCH DELETE',
  '/api/organizations/{id}/usage-cap': 'GET PUT',
  '/api/policy-settings': 'GET PATCH',

  // Projects and rooms
  '/api/project-invitations': 'GET',
  '/api/project-invitations/{id}/accept': 'POST',
  '/api/projects': 'GET POST',
  '/api/projects/{id}': 'GET PATCH DELETE',
  '/api/projects/{id}/files': 'GET',
  '/api/projects/{id}/files/{id}/content': 'GET',
  '/api/projects/{id}/memory': 'GET',
  '/api/projects/{id}/memory/notes': 'GET POST',
  '/api/projects/{id}/memory/notes/{id}': 'PATCH DELETE',
  '/api/projects/{id}/memory/run-summaries/{id}': 'DELETE',
  '/api/projects/{id}/people': 'GET',
  '/api/projects/{id}/people/invitations': 'POST',
  '/api/projects/{id}/people/invitations/{id}': 'DELETE',
  '/api/projects/{id}/people/members/{id}': 'DELETE',
  '/api/projects/{id}/programs': 'GET',
  '/api/projects/{id}/programs/{id}/state': 'POST',
  '/api/projects/{id}/room': 'GET',
  '/api/projects/{id}/room/messages/{id}/reactions': 'POST',
  '/api/projects/{id}/room/sessions': 'GET',
  '/api/projects/{id}/room/threads/{id}': 'GET',
  '/api/projects/{id}/room/threads/{id}/reply-watch': 'GET PUT',

  // Channels and customer operations
  '/api/customer-operations': 'GET',
  '/api/integrations/channels/slack/connect/{id}/work': 'GET PUT',
  '/api/integrations/channels/telegram/connect/{id}/work': 'GET PUT',
  '/api/integrations/channels/work-destinations': 'GET',

  // Runs, artifacts and agents
  '/api/agents': 'GET POST',
  '/api/agents/templates/sign': 'POST',
  '/api/agents/templates/verify': 'POST',
  '/api/agents/{id}': 'GET PATCH DELETE',
  '/api/agents/{id}/recycle': 'POST',
  '/api/agents/{id}/sessions': 'GET',
  '/api/agents/{id}/usage-limit': 'PATCH',
  '/api/artifacts/recent': 'GET',
  '/api/runs/{id}': 'GET',
  '/api/runs/{id}/artifacts/{id}/download': 'GET',
}
