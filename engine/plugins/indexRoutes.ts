/** One list of all that is added to the agent: plugins, what they bring, and what the person has added besides. */
import { pluginServerName } from '#core/engine/connectors.ts'
import { type PluginIndexItem, pluginIndexLines } from '#core/engine/plugins.ts'
import type { z } from '#core/schema.ts'
import type { Connectors } from '#engine/connectors/connectors.ts'
import { answers } from '#engine/http/answers.ts'
import { ok, type Route } from '#engine/http/route.ts'
import type { Hooks } from '#engine/hooks/hooks.ts'
import type { KnownSkill, Skills } from '#engine/skills/skills.ts'
import type { Plugin, Plugins } from './plugins.ts'

type Item = z.input<typeof PluginIndexItem>

export interface IndexRoutesNeeds {
  plugins: Pick<Plugins, 'list'>
  connectors: Pick<Connectors, 'roster' | 'pool'>
  skills: Pick<Skills, 'list'>
  hooks: Pick<Hooks, 'list'>
  /** Where this Engine works. */
  workspace: string
}

export function indexRoutes({ plugins, connectors, skills, hooks, workspace }: IndexRoutesNeeds): Route[] {
  async function fromConnectors(all: readonly Plugin[]): Promise<Item[]> {
    const { servers } = await connectors.roster.read()
    return servers.map((server) => {
      const { name, origin, enabled } = server
      // Matches by prefix: the server name built with an empty last part. The first match in list
      // order wins, and it is used only where `origin` is 'plugin', so a server of the person's
      // own whose name happens to match gets no plugin id.
      const plugin = all.find((one) => name.startsWith(pluginServerName(one.name, '')))
      const state = connectors.pool.stateOf(server).wantsSignIn ? 'needs_sign_in' : 'enabled'
      // Being switched off outweighs a missing sign-in: a disabled server that wants one is listed
      // as 'disabled'.
      return {
        ...{ id: `connector:${name}`, kind: 'connector', name, state: enabled ? state : 'disabled' },
        ...(origin === 'plugin' ? { source: 'plugin', plugin: plugin?.id } : { source: 'user' }),
      }
    })
  }

  async function fromSkills(all: readonly Plugin[]): Promise<Item[]> {
    return (await skills.list(workspace)).skills.map((skill) => ({
      ...{ id: `skill:${skill.name}`, kind: 'skill', name: skill.name, description: skill.description },
      ...{ source: sourceOf[skill.from], state: skillState(skill) },
      plugin: all.find(({ name }) => name === skill.plugin)?.id,
    }))
  }

  /** Those of plugins stand beside their plugins. */
  async function fromHooks(): Promise<Item[]> {
    // Filtered before numbering, so ids count only the hooks that stay: of one from a plugin, one
    // from the project and one from the person, the last two become `hook:0` and `hook:1`. The ids
    // are positions and shift when the list changes.
    const all = (await hooks.list(workspace)).hooks.filter(({ source }) => source !== 'plugin')
    return all.map(({ name, event, command, source }, at) => ({
      ...{ id: `hook:${at}`, kind: 'hook', name: name ?? event, description: command, state: 'enabled' },
      source: source === 'project' ? 'project' : 'user',
    }))
  }

  /** What can't be read is named, and takes nothing else along. */
  async function part(kind: string, work: Promise<Item[]>) {
    // Both outcomes are turned into a value, so the `Promise.all` below can't fail because of one
    // kind. A failed one gives no items and its kind under `unavailable`.
    return work.then(
      (items) => ({ items, unavailable: [] }),
      () => ({ items: [], unavailable: [{ kind }] }),
    )
  }

  return answers(pluginIndexLines, {
    async 'GET /v1/apps/plugin-index'() {
      // Read first, because connectors and skills look up their plugin's id in it. It isn't
      // wrapped in `part`, so a failure here fails the whole request.
      const all = await plugins.list()
      const parts = await Promise.all([
        part('connector', fromConnectors(all)),
        part('skill', fromSkills(all)),
        part('hook', fromHooks()),
      ])
      return ok({
        items: [...all.flatMap(itemsOf), ...parts.flatMap(({ items }) => items)],
        unavailable: parts.flatMap(({ unavailable }) => unavailable),
      })
    },
  })
}

/** The plugin, and the commands and hooks that it brings while it is on. */
function itemsOf({ id, name, scope, trust, isActive, contents, kept }: Plugin): Item[] {
  const { manifest, trouble, commands, hooks, skills, servers } = contents
  const labels = Object.entries({ skill: skills, connector: servers, hook: hooks, command: commands })
  // Trouble outweighs missing trust, and both outweigh the switch: an enabled plugin that isn't
  // trusted shows 'needs_review'. Null leaves the choice to `kept.enabled`.
  const state = trouble !== null ? 'unavailable' : trust !== 'trusted' ? 'needs_review' : null
  const plugin: Item = {
    ...{ id: `plugin:${id}`, kind: 'plugin', name, description: manifest?.description },
    ...{ source: scope === 'user' ? 'user' : 'project', state: state ?? (kept.enabled ? 'enabled' : 'disabled') },
    labels: labels.flatMap(([label, brought]) => (brought.length ? [label] : [])),
  }
  // Its labels still tell what an inactive plugin would bring. For an active one, skills and
  // servers aren't added below either, since they come from their own lists; its hooks are added
  // here because `fromHooks` leaves them out.
  if (!isActive) return [plugin]
  const brought = { source: 'plugin', state: 'enabled', plugin: id } as const
  return [
    plugin,
    ...commands.map((command): Item => {
      const { name: word, description } = command
      return { ...brought, id: `command:${id}:${word}`, kind: 'command', name: word, description }
    }),
    ...hooks.map((hook, at): Item => {
      return {
        ...brought,
        id: `hook:${id}:${at}`,
        kind: 'hook',
        name: hook.name ?? hook.event,
        description: hook.command,
      }
    }),
  ]
}

const sourceOf = {
  person: 'user',
  program: 'built_in',
  folder: 'project',
  plugin: 'plugin',
  elsewhere: 'other_app',
} as const satisfies Record<KnownSkill['from'], Item['source']>

/**
 * One that is on needs no further look. Otherwise 'needs_review' is only for a skill that is
 * switched on but not trusted for its digest; one that is switched off shows 'disabled' whatever
 * its trust.
 */
const skillState = ({ isOn, kept, trust }: KnownSkill) => {
  if (isOn) return 'enabled'
  return kept.enabled && trust !== 'trusted_for_digest' ? 'needs_review' : 'disabled'
}
