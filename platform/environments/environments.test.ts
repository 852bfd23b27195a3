/*
 * Speaks to a running platform over HTTP as one person, and checks what it answers about
 * environments. One test follows an environment from its making through a change and then searches
 * the database files for its secrets. The other posts the same valid form again and again, with
 * one part of it spoiled each time, and expects the code that names this part.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { startPlatform } from '#platform/platform.ts'
import { callerFor } from '#platform/testing/person.ts'

/**
 * Valid as it stands, so a refusal comes from what a test puts over it. The second repository
 * names no branch, which is answered as null.
 */
const form = {
  name: 'Harbour',
  repositories: [{ repo: 'ada/harbour', branch: 'main' }, { repo: 'ada/lights' }],
  setup: { script: 'npm ci\n' },
  network: { preset: 'open', domains: [] },
  size: 'default',
  variables: { set: { PORT: { value: '80', secret: false }, TOKEN: { value: 'swordfish', secret: true } }, clear: [] },
}

test('an environment is kept as it was made, and what is secret in it stands in no file', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'platform-'))
  // Vitest runs these in reverse order, so the platform stops before its folder is deleted.
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const platform = await startPlatform({ folder })
  onTestFinished(() => platform.stop())
  const ada = await callerFor('Ada', platform.url)
  const { environment } = await ada('POST', '/api/environments', form)
  expect(environment).toMatchObject({
    ...{ label: 'Harbour', revision: 1, size: 'default', setup: form.setup, network: form.network },
    repositories: [
      { repo: 'ada/harbour', branch: 'main' },
      { repo: 'ada/lights', branch: null },
    ],
    variables: [
      { name: 'PORT', kind: 'env', set: true, version: 1 },
      { name: 'TOKEN', kind: 'secret', set: true, version: 1 },
    ],
  })
  const path = `/api/environments/${environment.id}`
  // TOKEN gets a second value, so its version goes from 1 to 2, and PORT disappears.
  const variables = { set: { TOKEN: { value: 'marlin', secret: true } }, clear: ['PORT'] }
  const changed = { ...form, variables }
  // A change must say which revision it was made from. Without that it is refused, and with a
  // wrong one the answer tells the current revision, still 1, so neither attempt has changed
  // anything.
  expect(await ada('PATCH', path, changed)).toMatchObject({ status: 428 })
  expect(await ada('PATCH', path, changed, { 'if-match': '"2"' })).toMatchObject({ details: { revision: 1 } })
  expect((await ada('PATCH', path, changed, { 'if-match': '"1"' })).environment).toMatchObject({
    revision: 2,
    variables: [{ name: 'TOKEN', kind: 'secret', set: true, version: 2 }],
  })
  // The prefix also takes in files that the database keeps beside the main one. Latin-1 turns each
  // byte into one character, so binary content can be searched for both the old and the new
  // secret.
  for (const name of readdirSync(folder).filter((name) => name.startsWith('platform.db')))
    expect(readFileSync(join(folder, name), 'latin1')).not.toMatch(/swordfish|marlin/)
})

test('what no computer could heed is refused, by name', async () => {
  const platform = await startPlatform()
  onTestFinished(() => platform.stop())
  const ada = await callerFor('Ada', platform.url)
  const set = (name: string, value: string = 'x') => ({ variables: { set: { [name]: { value, secret: true } } } })
  const repositories = (...names: string[]) => ({ repositories: names.map((repo) => ({ repo })) })
  const many = (count: number, value = 'x') =>
    Object.fromEntries(Array.from({ length: count }, (_, at) => [`V${at}`, { value, secret: false }]))
  // Sizes are chosen to hit one limit at a time. The script has 32,769 characters but 65,538
  // bytes, as each ä takes two. Nine values of 32,000 bytes make 288,000, above the 262,144
  // allowed together, while eight would still fit.
  const cases: [change: object, code: string][] = [
    [{ name: ' ' }, 'environment_name_invalid'],
    [{ name: 'a\nb' }, 'environment_name_invalid'],
    [repositories('ada/..'), 'environment_repository_invalid'],
    [repositories('ada'), 'environment_repository_invalid'],
    [repositories('ada/x', 'Ada/X'), 'environment_repository_duplicated'],
    [{ repositories: [{ repo: 'ada/x', branch: '--upload-pack=x' }] }, 'environment_repository_invalid'],
    [
      { repositories: Array.from({ length: 11 }, (_, at) => ({ repo: `a/${at}` })) },
      'environment_repositories_too_many',
    ],
    [{ setup: { script: 'ä'.repeat(32_769) } }, 'environment_setup_script_too_large'],
    [set('1A'), 'environment_variable_name_invalid'],
    [set('LD_PRELOAD'), 'environment_variable_name_reserved'],
    [set('RIDAVUZ_HOME'), 'environment_variable_name_reserved'],
    [set('OPENAI_API_KEY'), 'environment_variable_name_model_key'],
    [set('BIG', 'x'.repeat(32_769)), 'environment_variable_value_too_large'],
    [{ variables: { set: many(101) } }, 'environment_variables_too_many'],
    [{ variables: { set: many(9, 'x'.repeat(32_000)) } }, 'environment_variables_too_large'],
    [{ network: { preset: 'off', domains: [] } }, 'computer_environment_unsupported'],
    [{ size: 'large' }, 'computer_size_unavailable'],
  ]
  for (const [change, code] of cases) {
    const answer = await ada('POST', '/api/environments', { ...form, ...change })
    // The change stands in the comparison only so that a failure shows which case it was.
    expect([change, answer.status, answer.error?.code]).toEqual([change, 422, code])
  }
})
