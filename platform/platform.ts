/**
 * A platform for this computer alone: accounts without passwords, signing in through a browser, conversations that people
 * hold together, and cloud computers for them, which are Engines in sandboxes. It listens on this computer only.
 */
import type { AddressInfo } from 'node:net'
import { type Clock, systemClock } from '#core/clock.ts'
import { endAccounts } from './account/ends.ts'
import { createPeople } from './account/people.ts'
import { rightsRoutes } from './account/rights.ts'
import { accountRoutes } from './account/routes.ts'
import { accountWorkRoutes } from './account/work.ts'
import { createSessions } from './account/sessions.ts'
import { createGitHttp } from './codeHost/gitHttp.ts'
import { createRepositories } from './codeHost/repositories.ts'
import { codeHostRoutes } from './codeHost/routes.ts'
import { createKeptArtifacts } from './artifacts/kept.ts'
import { createComputers } from './computers/computers.ts'
import { createFiles } from './computers/files.ts'
import type { Launch } from './computers/machine.ts'
import type { RunTask } from './computers/sandbox.ts'
import { createOperations } from './computers/operations.ts'
import { computerRoutes } from './computers/routes.ts'
import { createTalk } from './computers/talk.ts'
import { createWorkplace } from './computers/workplace.ts'
import { createConversations } from './conversations/conversations.ts'
import { inviteRoutes } from './conversations/invites.ts'
import { conversationRoutes } from './conversations/routes.ts'
import { createCustomize } from './customize/customize.ts'
import { createEnvironments } from './environments/environments.ts'
import { environmentRoutes } from './environments/routes.ts'
import { ok, type OpenRoute } from './http/route.ts'
import { createPlatformServer } from './http/server.ts'
import { maintainerRoutes } from './maintainer/routes.ts'
import { createModels } from './models/models.ts'
import { createBriefs } from './projects/brief.ts'
import { chatRoutes } from './projects/chats.ts'
import { projectCommands } from './projects/commands.ts'
import { runPrograms } from './projects/programRuns.ts'
import { createPrograms } from './projects/programs.ts'
import { createProjects } from './projects/projects.ts'
import { roomRoutes } from './projects/rooms.ts'
import { createPlacements } from './placements/placements.ts'
import { placementRoutes } from './placements/routes.ts'
import { projectRoutes } from './projects/routes.ts'
import { seedProjects } from './projects/seed.ts'
import { lookUpInDns, type LookUp } from './organizations/domains.ts'
import { createOrganizations } from './organizations/organizations.ts'
import { organizationRoutes } from './organizations/routes.ts'
import { createCopies } from './setups/copies.ts'
import { setupRoutes } from './setups/routes.ts'
import { createRuns } from './setups/runs.ts'
import { createSetups } from './setups/setups.ts'
import { createAttempts } from './signIn/attempts.ts'
import { lookRoutes } from './signIn/look.ts'
import { signInPages } from './signIn/pages.ts'
import { createSeal } from './store/seal.ts'
import { openStore } from './store/store.ts'
import { createWaste } from './store/waste.ts'

export interface PlatformOptions {
  /** 0 (or nothing) for any free one. */
  port?: number
  /** Where it keeps what must last, and the disks of its computers. Without it nothing lasts, and there are none. */
  folder?: string | null
  /** Starts a cloud computer; null where there can be none. */
  launch?: Launch | null
  /** The folder with the catalog that plugins are saved from. */
  marketplace?: string | null
  /** The domain that the shops are below in which an agent can prepare carts. */
  shops?: string | null
  /** How it reaches services elsewhere. */
  reach?: typeof fetch
  /** Runs what sets one up; null where there can be none. */
  run?: RunTask | null
  /** The folder with what its pages look like, as the build makes it. Without it they are plain. */
  look?: string | null
  clock?: Clock
  /** How long a key for requests lasts. */
  accessMs?: number
  /** What programs must show to begin a sign-in. Cloud computers reach this address too, and don't know it. */
  entry?: string | null
  /** What stands in the TXT records of a name. */
  lookUp?: LookUp
  log?(line: string): void
}

export type Platform = Awaited<ReturnType<typeof startPlatform>>

export async function startPlatform({
  port = 0,
  folder = null,
  launch = null,
  marketplace = null,
  shops = null,
  reach = fetch,
  run = null,
  look = null,
  clock = systemClock,
  accessMs,
  entry = null,
  lookUp = lookUpInDns,
  log = console.error,
}: PlatformOptions = {}) {
  const store = openStore(folder)
  const seal = createSeal(folder)
  const people = createPeople(store)
  const organizations = createOrganizations({ store, people, clock })
  const sessions = createSessions({ store, people, organizations, clock, accessMs })
  const conversations = createConversations({ store, people, clock })
  const origin = () => `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const repositories = createRepositories(folder)
  const gitHttp = createGitHttp({ repositories, clock, personOf: sessions.personOf, origin, log })
  const environments = createEnvironments({ store, seal, now: conversations.now })
  const runs = createRuns({ store, now: conversations.now })
  const waste = createWaste({ folder, log })
  const copies = createCopies({ repositories, gitHttp, folder, waste, environments })
  const setups = createSetups({
    ...{ store, people, clock, environments, repositories, gitHttp, runs, copies, waste, run, folder, log },
  })
  const { mayConnect } = organizations
  const customize = createCustomize({
    ...{ store, people, seal, clock, marketplace, shops, origin, mayConnect, reach, log },
  })
  const prepare = customize.bringConnectors
  const computers = createComputers({
    ...{ store, clock, launch: launch && customize.handOutKeys(launch), folder, waste, furnish: setups.furnish, log },
  })
  const projects = createProjects({ store, people, clock })
  const programs = createPrograms({ store, clock })
  seedProjects(store, projects, programs, clock.now())
  const briefs = createBriefs({ store, projects })
  const talk = createTalk({ store, people, clock, conversations, computers, prepare, briefs, log })
  const placements = createPlacements({
    ...{ store, people, clock, conversations, environments, computers, talk, repositories, gitHttp, log },
  })
  const files = createFiles({ store, conversations, computers })
  const operations = createOperations({ store, conversations, computers, talk, files, organizations })
  const workplace = createWorkplace({ environments, computers, talk, operations, organizations })
  const models = createModels({ launch, folder, clock, log })

  const attempts = createAttempts({ people, sessions, clock, origin })
  /** By this a second start knows that it need not start another one. */
  const health: OpenRoute = {
    open: true,
    method: 'GET',
    path: '/health',
    handle: () => ok({ status: 'ok', service: 'ridavuz-platform' }),
  }
  const server = createPlatformServer({
    ...{ store, clock, personOf: sessions.personOf, entry, take: gitHttp.take, log },
    routes: [
      health,
      ...attempts.routes,
      ...signInPages({ people, attempts, invitations: [organizations.invitations, projects.invitations] }),
      ...lookRoutes(look),
      ...accountRoutes({ store, people, organizations, sessions, clock }),
      ...accountWorkRoutes({ conversations, environments, computers, talk }),
      ...rightsRoutes({ people, changed: (person) => store.afterwards(() => talk.bind(person)) }),
      ...conversationRoutes({ store, conversations, workplace, projects, clock }),
      ...inviteRoutes({ store, conversations }),
      ...files.routes,
      ...codeHostRoutes({ repositories }),
      ...environmentRoutes({ environments, computers, setups }),
      ...setupRoutes({ repositories, environments, runs, setups, organizations }),
      ...computerRoutes({ store, clock, environments, computers, talk }),
      ...placementRoutes({ placements, conversations, environments, computers, talk, organizations }),
      ...models.routes,
      ...customize.routes,
      ...maintainerRoutes({ store, clock }),
      ...createKeptArtifacts({ store, talk, log }),
      ...projectRoutes({ store, projects, programs }),
      ...roomRoutes({ store, projects }),
      ...chatRoutes({ store, projects }),
      ...projectCommands({ store, people, projects, programs }),
      ...organizationRoutes({ store, people, organizations, lookUp }),
    ],
  })
  await new Promise<void>((done, failed) => {
    server.once('error', failed)
    server.listen(port, '127.0.0.1', done)
  })
  const own = { workplace, computers, repositories, environments, setups, projects }
  const keepAccounts = endAccounts({ store, people, organizations, conversations, ...own, clock })
  talk.resume()
  placements.resume()
  const endPrograms = runPrograms({
    ...{ store, clock, projects, programs, environments, conversations, computers, workplace, talk, log },
  })
  async function stop() {
    keepAccounts()
    endPrograms()
    const closed = new Promise((done) => server.close(done))
    server.closeAllConnections()
    await Promise.all([closed, placements.close(), setups.close(), computers.close(), models.stop()])
    await talk.close()
    store.close()
  }
  let stopped: Promise<void> | null = null
  return { url: origin(), stop: () => (stopped ??= stop()) }
}
