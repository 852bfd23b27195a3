/*
 * Checks how skills are sorted and named, what the requests send and how their answers are read.
 * Requests go to a fake host that records them, so paths and bodies can be compared as sent. The
 * import of the register module is needed for its effect: it ties the change signals to the slash
 * sources, on which the last test depends.
 */
import { expect, test } from 'vitest'
import type { SkillAudit, SkillRecord } from '#core/engine/skills.ts'
import { notifyPluginsChanged } from '#renderer/apps/plugins/changes.ts'
import { loadEngineCommands } from '#renderer/composer/slash/sources.ts'
import { createFakeHost, ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { notifySkillsChanged } from './changes.ts'
import { isPathUnder, skillGroupOf, skillLabel } from './groups.ts'
import './register.ts'
import { readSkillAudit, removeSkill, trustSkill } from './requests.ts'

// The order of the rules matters: the first row is bundled and lies in the workspace, yet belongs
// to its plugin, and the second is built in although it lies there too. `/home/skills-of-others`
// shows that a folder matches only up to a slash.
test.each<[skill: Partial<SkillRecord>, group: string, plugin: string | null]>([
  [
    { source: 'reviewed-plugin-snapshot:docs', path: '/work/.ridavuz/skills/a/SKILL.md', is_bundled: true },
    'plugin',
    'docs',
  ],
  [{ is_bundled: true, path: '/work/a' }, 'built_in', null],
  [{ path: '/work/a' }, 'project', null],
  [{ path: '/home/skills/a' }, 'yours', null],
  [{ path: '/home/skills-of-others/a' }, 'other_apps', null],
  [{ path: null }, 'other_apps', null],
])('%j is of the group %s', (skill, group, plugin) => {
  const whole = { source: 'native', is_bundled: false, ...skill } as SkillRecord
  expect(skillGroupOf(whole, '/home/skills', '/work')).toEqual({ group, plugin })
})

test('paths are compared whichever slash they have', () => {
  expect(isPathUnder('C:\\Users\\me\\skills\\a', 'C:/Users/me/skills')).toBe(true)
  expect(isPathUnder('/a', '')).toBe(false)
  // Nothing follows the colon in the last name, so the whole name is used instead.
  expect(['docs:release-notes', 'plain_words', 'a:'].map(skillLabel)).toEqual(['Release notes', 'Plain words', 'A'])
})

test('what is done to a skill names what the person has seen, where that is known', async () => {
  const { host, sent } = createFakeHost(() => ok({}))
  const audit = (scope: string, value: string | null) => ({ scope, digest: { state: 'known', value } }) as SkillAudit
  await trustSkill(host, 'a b', audit('project', 'd1'))
  // Neither an unknown scope nor a missing digest is sent, which leaves an empty body.
  await trustSkill(host, 'a', audit('other', null))
  await removeSkill(host, 'a', audit('global', 'd 2'))
  await removeSkill(host, 'a', null)
  expect(sent.map(({ path, body }) => [path, body])).toEqual([
    ['/v1/skills/a%20b/trust', { scope: 'project', expected_digest: 'd1' }],
    ['/v1/skills/a/trust', {}],
    ['/v1/skills/a?scope=global&expected_digest=d%202', undefined],
    ['/v1/skills/a', undefined],
  ])
})

test('only what can’t be read now is worth asking for again', async () => {
  const answers = [ok({ skills: [] }), refusal(404), refusal(503), refusal(409, 'not_connected')]
  const reading = answers.map((answer) => readSkillAudit(createFakeHost(() => answer).host, 'a'))
  expect(await Promise.all(reading)).toEqual([null, null, undefined, undefined])
})

test('the commands that they bring are known at once', async () => {
  const { host, asked } = createFakeHost(() => ok({ commands: [] }))
  const look = () => loadEngineCommands(host, null, '/work')
  // Each round looks twice but asks once, as the second look finds the commands still known. The
  // first round changes nothing and fills them, and each signal makes one more request necessary:
  // three in all, not six.
  for (const change of [() => {}, notifyPluginsChanged, notifySkillsChanged]) {
    change()
    await look()
    await look()
  }
  expect(asked('/v1/commands')).toHaveLength(3)
})
