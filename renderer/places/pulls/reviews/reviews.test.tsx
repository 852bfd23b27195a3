/*
 * Tries the reviews feature at two levels. The first group builds the workflow text from a
 * provider, a model and a mention, then damages it one piece at a time to see that
 * checkReviewWorkflow names the damage. The second group draws ReviewSetupDialog against a fake
 * host whose files live in a plain object. The dialog's reads and writes go through that object,
 * and the tests also change it directly, to play somebody who writes at the same time.
 */
import { describe, expect, it } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { createWorld, type World } from '#renderer/foundation/state/testing/world.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { checkReviewWorkflow } from './contract.ts'
import { GUIDELINES, WORKFLOW } from './install.ts'
import { checkReviewModel, isTriggerPhrase, REVIEW_PROVIDERS } from './providers.ts'
import { ReviewSetupDialog } from './ReviewSetupDialog.tsx'
import { buildReviewWorkflow } from './workflow.ts'

const action = 'harbor/review.action'
const providerOf = (id: string) => REVIEW_PROVIDERS.find((one) => one.id === id)!
/**
 * Gives either the YAML or the error code as one string, so that a test can compare both outcomes
 * in the same way.
 */
const build = (model: string, triggerPhrase = '@ridavuz', id = 'anthropic') => {
  const built = buildReviewWorkflow({ action, provider: providerOf(id), model, triggerPhrase })
  return 'error' in built ? built.error : built.yaml
}

describe('the workflow', () => {
  it.each([
    ['anthropic', '', 'model_required'],
    ['brellum', '', 'brellum-chat'],
    ['anthropic', "a'b", 'invalid_model'],
    ['ridavuz', 'tern', 'ridavuz_model_format'],
    ['ridavuz', 'tern/', 'ridavuz_model_format'],
    ['ridavuz', '/tern', 'invalid_model'],
    ['ridavuz', 'sea/tern', 'sea/tern'],
  ])('of %s with the model “%s”: %s', (id, model, expected) => {
    // The result holds a single entry, model or error, so its values are a list of one. '/tern'
    // fails at the first character, before the prefix is looked at, while 'tern/' gets through to
    // the prefix rule and fails there for want of a character after the slash.
    expect(Object.values(checkReviewModel(providerOf(id), model))).toEqual([expected])
  })

  it('takes only a mention that ends no quotes', () => {
    // After the @ come one letter or digit and at most 38 more characters: 39 times "a" just fits,
    // 40 is one too many.
    const phrases = ['@ridavuz', 'ridavuz', '@', '@-a', `@${'a'.repeat(39)}`, `@${'a'.repeat(40)}`, "@a'"]
    expect(phrases.map(isTriggerPhrase)).toEqual([true, false, false, false, true, false, false])
    // 'auto-approve' is well formed as a model, so checkReviewModel lets it through. It is the
    // check of the finished text that refuses it.
    expect([build('x', 'nobody'), build('auto-approve')]).toEqual(['invalid_trigger_phrase', 'contract_violation'])
  })

  it('lets only those ask who belong to the repository, whose key pays', () => {
    const yaml = build('tern')
    expect(checkReviewWorkflow(yaml, action)).toEqual([])
    // The && and the line break belong to the pattern: they show that the condition on the author
    // is joined to the next one and isn't merely an alternative to it.
    expect(yaml).toMatch(/\["OWNER","MEMBER","COLLABORATOR"\]'\), github\.event\.comment\.author_association\) &&\n/)
  })

  // Each row is a text to find, what to put in its place and the violation that must follow. Only
  // the first occurrence is replaced, so the place of a text in the YAML decides which job is
  // damaged.
  it.each([
    ['permissions: {}', 'permissions: write-all', 'top_level_permissions_not_empty'],
    ['permissions: {}', '# permissions: {}', 'top_level_permissions_not_empty'],
    ['  publish:\n', '  more: {}\n  publish:\n', 'extra_job_not_allowed'],
    ['  issue_comment:', '  pull_request_target:', 'pull_request_target_forbidden'],
    ['pull-requests: read', 'pull-requests: write', 'review_job_not_read_only'],
    ["post: 'false'", "post: 'true'", 'review_job_direct_post'],
    ['      - uses: harbor', '      - run: id\n      - uses: harbor', 'unexpected_run_step'],
    ['actions/upload-artifact@cf430e', 'others/upload-artifact@cf430e', 'untrusted_action_uses'],
    ['secrets.ANTHROPIC_API_KEY ||', 'toJSON(secrets) ||', 'review_job_unconditional_secret'],
    ['needs: review', 'needs: []', 'publish_job_missing_needs'],
    ['findings: findings/', 'key: ANTHROPIC_API_KEY\n          findings: findings/', 'publish_job_has_secret'],
    ['pull-requests: write', 'pull-requests: write\n      issues: write', 'publish_job_excess_permissions'],
    ['scripts/github-action/publish@', 'scripts/publish@', 'publish_job_not_trusted_action'],
    ['jobs:', 'jobs: [', 'unreadable'],
  ])('is unsafe with “%s” as “%s”', (from, to, violation) => {
    const yaml = build('tern')
    // Without a match, replace would hand back the YAML untouched. This tells a row that no longer
    // fits the template from a rule that fails to notice the damage.
    expect(yaml).toContain(from)
    // Other violations may come along with the expected one, so the list only has to contain it.
    expect(checkReviewWorkflow(yaml.replace(from, to), action)).toContain(violation)
  })
})

describe('setting reviews up', () => {
  // Puts a fake host behind the dialog. The object passed in is the disk itself, not a copy: what
  // the dialog writes appears in it, and what a test puts there is what the dialog reads next.
  function show(files: Record<string, string>, more: World['answer'] = () => undefined) {
    const world = createWorld()
    // A revision is the length of the content in hexadecimal, padded to 64 digits: 'Be kind.\n'
    // has 9 characters and ends in 9, 'Be short.\n' has 10 and ends in a. Texts of equal length
    // share a revision, so a test that wants a conflict must change the length.
    const revisionOf = (path: string) =>
      path in files ? files[path]!.length.toString(16).padStart(64, '0') : undefined
    const answerFor = (path: string) =>
      path in files ? ok({ path, content: files[path], encoding: 'utf-8', revision: revisionOf(path) }) : refusal(404)
    world.answer = (line, request) => {
      const { path, body } = request
      if (line.startsWith('GET /v1/workspace/files/read')) {
        return answerFor(new URLSearchParams(path.split('?')[1]).get('path')!)
      }
      // What is neither a file read nor a file write goes to the test's own answers, such as the
      // configuration and the providers.
      if (line !== 'PUT /v1/workspace/files') return more(line, request)
      const file = body as { path: string; content: string; expected_revision?: string }
      // A missing file has the revision undefined, which equals an expected_revision that was left
      // out. A write without one therefore creates a file but never replaces one.
      if (revisionOf(file.path) !== file.expected_revision) return refusal(409, 'conflict')
      files[file.path] = file.content
      return ok({ path: file.path, revision: 'r' })
    }
    const target = { folder: '/work', name: 'ada/engine', action }
    const api = world.host as unknown as HostApi
    // Another key makes React mount a new dialog instead of updating the old one, so openAgain
    // starts with fresh component state.
    const dialog = (key: string) => <ReviewSetupDialog key={key} api={api} target={target} onClose={() => {}} />
    const shown = showInWindow(dialog('first'), { world })
    return { files, openAgain: () => shown.show(dialog('again')) }
  }
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click()

  it('writes the workflow and the guidelines', async () => {
    const { files } = show({})
    await press('Set up reviews')
    await expect.element(page.getByText(/Add the secret BRELLUM_API_KEY/).first()).toBeVisible()
    // Keys keep the order in which they were added, so this also shows that the workflow is
    // written before the guidelines.
    expect(Object.keys(files)).toEqual([WORKFLOW, GUIDELINES])
  })

  it('leaves a workflow as it is, whatever it is called, and changes the guidelines beside it', async () => {
    const other = WORKFLOW.replace('.yml', '.yaml')
    const { files } = show({ [other]: 'name: Mine', [GUIDELINES]: 'Be kind.\n' })
    await userEvent.fill(page.getByRole('textbox', { name: 'Review guidelines' }), 'Be short.')
    await press('Save guidelines')
    // The click is over before the write is, hence the polling. The saved text ends in a line
    // break that nobody typed.
    await expect.poll(() => files).toEqual({ [other]: 'name: Mine', [GUIDELINES]: 'Be short.\n' })
  })

  it('leaves provider and model as the person has chosen them before the usual ones are known', async () => {
    // Holds back the answer about the configuration until tell is called, so that the person's
    // typing surely comes first.
    let tell!: () => void
    const isKnown = new Promise<void>((done) => (tell = done))
    const { files } = show({}, (line) => {
      if (line === 'GET /v1/config') return isKnown.then(() => ok({ model: 'sea/tern' }))
      return line === 'GET /v1/providers' ? ok({ current: 'openrouter', providers: [] }) : undefined
    })
    await userEvent.fill(page.getByRole('textbox', { name: 'Model' }), 'brellum-small')
    tell()
    await press('Set up reviews')
    // Had the late answer won, the dialog would ask for the secret of openrouter.
    await expect.element(page.getByText(/Add the secret BRELLUM_API_KEY/).first()).toBeVisible()
    expect(files[WORKFLOW]).toContain('brellum-small')
  })

  // With the .yaml name the revision can't help, since a write to WORKFLOW would still find no
  // file there. The dialog has to look for the other name itself before it writes.
  it.each([WORKFLOW, WORKFLOW.replace('.yml', '.yaml')])('leaves %s alone that has come meanwhile', async (path) => {
    const { files } = show({})
    await expect.element(page.getByRole('textbox', { name: 'Model' })).toBeVisible()
    files[path] = 'name: Theirs'
    await press('Set up reviews')
    await expect.element(page.getByText(/changed in the meantime/).first()).toBeVisible()
    expect(files).toEqual({ [path]: 'name: Theirs' })
  })

  it('names the secret also when the guidelines take a second try', async () => {
    const { files } = show({})
    await expect.element(page.getByRole('textbox', { name: 'Model' })).toBeVisible()
    // Appears after the dialog is drawn, so the guidelines are refused as a conflict although the
    // workflow has been written by then.
    files[GUIDELINES] = 'Theirs.\n'
    await press('Set up reviews')
    await expect.element(page.getByText(/Only some files were written/).first()).toBeVisible()
    await press('Save guidelines')
    await expect.element(page.getByText(/Add the secret BRELLUM_API_KEY/).first()).toBeVisible()
    // The second try brings up the secret without replacing what the others wrote.
    expect(files[GUIDELINES]).toBe('Theirs.\n')
  })

  it('says before words that were begun earlier replace what others have written since', async () => {
    const text = page.getByRole('textbox', { name: 'Review guidelines' })
    const { files, openAgain } = show({ [WORKFLOW]: 'name: Mine', [GUIDELINES]: 'Be kind.\n' })
    await userEvent.fill(text, 'Be short.')
    // Grows from 9 to 19 characters, so the revision changes and the old draft no longer rests on
    // what is on the disk.
    files[GUIDELINES] = 'Be kind and quick.\n'
    openAgain()
    await expect.element(text).toHaveValue('Be short.')
    await press('Save guidelines')
    await expect.element(page.getByText(/changed in the meantime/).first()).toBeVisible()
    expect(files[GUIDELINES]).toBe('Be kind and quick.\n')
    // The first press only warned. Pressing again after the warning counts as consent to replace
    // the text.
    await press('Save guidelines')
    await expect.poll(() => files[GUIDELINES]).toBe('Be short.\n')
  })
})
