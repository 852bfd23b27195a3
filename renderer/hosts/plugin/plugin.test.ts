import type * as React from 'react'
import { expect, test } from 'vitest'
import type { PluginAction } from '#core/plugins/messages.ts'
import { createPluginContext } from './context.ts'
import { createModules, type PluginModule, type Require } from './modules.ts'
import { createRoutes, pluginRoutePath } from './routes.ts'
import { createPluginSlotRegistry } from './slots.ts'
import { createSurroundings } from './surroundings.ts'
import { createTranslator } from './texts.ts'
import { createTheme } from './theme.ts'

const root = 'http://127.0.0.1:4000/v1/apps/plugins/a'
const base = `${root}/ui/`

test('two parts that are loaded at once each get their own module, and one that fails is tried again', async () => {
  const asked: string[] = []
  const scripts: Record<string, () => PluginModule | null> = {
    'main.js': () => ({ id: 'main', factory: (require) => require }),
    'one.js': () => ({ id: 'one', factory: () => 1 }),
    'two.js': () => ({ id: 'two', factory: () => 2 }),
    'none.js': () => null,
  }
  const modules = createModules(base, 'main.js', {
    async script({ href }) {
      const name = href.slice(base.length)
      asked.push(name)
      // The first takes longer than the second.
      await new Promise((done) => setTimeout(done, name === 'one.js' ? 20 : 0))
      const module = scripts[name]!()
      if (module) modules.load(module)
    },
    style: async () => {},
  })
  const require = (await modules.run(new URL('main.js', base))) as Require
  const parts = ['./one', './none', './two.js', './one', './look.css'].map((name) => require.async(name))
  expect((await Promise.allSettled(parts)).map((part) => ('value' in part ? part.value : `${part.reason}`))).toEqual([
    1,
    'Error: the plugin chunk did not register a module',
    2,
    1,
    {},
  ])
  scripts['none.js'] = () => ({ id: 'late', factory: () => 'late' })
  expect(await require.async('./none')).toBe('late')
  expect(asked.join()).toBe('main.js,one.js,none.js,two.js,none.js')
  expect(() => require('lodash')).toThrow('the plugin requested the unavailable module lodash')
  await expect(require.async('./data.json')).rejects.toThrow('unavailable module')
  expect(() => modules.load({ id: 'x', factory: () => 0 })).toThrow('only one plugin entry may load here')
})

/** What a script exports whose module is made by this. */
function runModule(factory: (require: Require, load: (module: PluginModule) => void) => unknown) {
  const modules = createModules(base, 'main.js', {
    script: async () => modules.load({ id: 'main', factory: (require) => factory(require, modules.load) }),
    style: async () => {},
  })
  return modules.run(new URL('main.js', base))
}

test('a script can bring the real one, and no third', async () => {
  const real = { id: 'real', factory: () => 'real' }
  expect(await runModule((_, load) => load(real))).toBe('real')
  await expect(runModule((_, load) => [real, real].map(load))).rejects.toThrow('only one plugin entry may load here')
})

interface Picture {
  src: string
  onError(event: { currentTarget: { src: string } }): void
}

test.each([
  ['/plugins/bmh-a/assets/icon.png', `${base}assets/a/icon.png`, `${root}/route/plugins/bmh-a/assets/icon.png`],
  ['/chart.svg', `${root}/route/chart.svg`],
  ['/chart.svg?x=1', '/chart.svg?x=1'],
  ['//example.org/a.png', '//example.org/a.png'],
  ['data:,', 'data:,'],
])('the picture %s comes from %s', async (src, ...sources) => {
  const { createElement } = (await runModule((require) => require('react'))) as typeof React
  const { props } = createElement<Picture>('img', { src, onError: () => tried.push('none') })
  const image = { src: props.src }
  const tried: string[] = []
  while (tried.at(-1) !== 'none') {
    tried.push(image.src)
    props.onError({ currentTarget: image })
  }
  expect(tried.filter((one) => one !== 'none')).toEqual(sources)
})

const page = 'app://ridavuz/plugin-host.html?base=x'

test.each([
  ['items', 'items'],
  ['/items?x=1#top', 'items?x=1'],
  [`${root}/route/items?x=1`, 'items?x=1'],
  // As the browser writes "items" in a request.
  ['app://ridavuz/items?x=1', 'items?x=1'],
  ['app://ridavuz/plugin-host.html', null],
  [`${root}/ui/main.js`, null],
  ['../ui/x', null],
  ['%2e%2e/x', null],
  ['https://example.org/items', null],
  ['//example.org/items', null],
])('fetching %s asks for the route %s', (address, path) => {
  expect(pluginRoutePath(base, address, page)).toBe(path)
})

test('a plugin fetches as everywhere, by messages', async () => {
  const sent: unknown[] = []
  const routes = createRoutes(base, (id, request) => {
    sent.push(request)
    const answer = { ok: true, status: 204, statusText: 'No Content', headers: { 'x-a': '1' }, body: 'dropped' }
    queueMicrotask(() => routes.settle({ id, ...answer }))
  })
  const answer = await routes.fetchRoute('items', { method: 'put', headers: { 'X-B': '2' }, body: new Blob(['é']) })
  expect([answer.status, answer.headers.get('x-a'), await answer.text()]).toEqual([204, '1', ''])
  expect(sent).toEqual([{ path: 'items', method: 'PUT', headers: { 'x-b': '2' }, body: 'é' }])
  await expect(routes.fetchRoute('items', { method: 'HEAD' })).rejects.toThrow('unsupported plugin route method HEAD')
  await expect(routes.fetchRoute('https://example.org/')).rejects.toThrow('the plugin may only fetch its own routes')
})

function context(writable = true) {
  const acts: PluginAction[] = []
  const surroundings = createSurroundings()
  surroundings.setSettings({ value: { a: 1 }, writable, saves: 0 })
  const made = createPluginContext({
    ...{ base, slots: createPluginSlotRegistry('workpane.panel'), surroundings, theme: createTheme() },
    fetchRoute: async () => new Response(),
    act: (action) => void acts.push(action),
  })
  return { acts, made, surroundings }
}

test('what the context doesn’t have is named', () => {
  const { made } = context()
  expect(() => Reflect.get(made, 'layout')).toThrow('ctx.layout is not available in this plugin host')
  expect(() => made.slots.register({ name: 'command.row' }, () => null)).toThrow('command.row is not hosted here')
  expect(() => made.theme.overrideTokens('x', { color: { light: 'red', dark: 'red' } })).toThrow('theme token color')
  made.provide('count', 3)
  expect(made.inject(['count', 'settings'], () => () => 'ended')()).toBe('ended')
  expect(made.inject('missing', () => () => 'ended')()).toBe(undefined)
  expect(() => made.slots.inject('command.row', () => {})).toThrow('command.row is not hosted here')
})

test('conversation and folder can be followed, and stay as they are', async () => {
  const { made, surroundings } = context()
  expect([made.sessions.list.getSnapshot(), made.workspaces.list]).toEqual([{ ids: [], byId: {} }, []])
  const conversation = { id: 'c1' }
  const workspace = { path: '/work', name: 'work' }
  const heard: unknown[] = []
  made.on('session:changed', (now) => heard.push(now))
  surroundings.setContext({ connected: true, workspace, conversation })
  expect(heard).toEqual([conversation])
  expect([made.session.current, made.uiConversation.current, made.workspaces.list]).toEqual([
    conversation,
    conversation,
    [workspace],
  ])
  expect(made.sessions.list.getSnapshot()).toBe(made.sessions.list.getSnapshot())
  expect(() => made.session.input.setText()).toThrow('ctx.conversation.input.setText is not available')
  await expect(made.sessions.fork()).rejects.toThrow('ctx.sessions.fork is not available')
})

test('settings go out whole, and only where they can be kept', () => {
  const { made, acts } = context()
  made.settings.set('b', 2)
  made.settings.set('__proto__', 3)
  made.settings.set('large', 'x'.repeat(70_000))
  expect(acts).toEqual([{ kind: 'settings-save', value: { a: 1, b: 2 }, changed: ['b'] }])
  const still = context(false)
  still.made.settings.replace({ c: 3 })
  expect([still.made.settings.getAll(), still.acts]).toEqual([{ c: 3 }, []])
})

test('what another frame has changed comes in, unless this one has changed more since', () => {
  const { made, acts, surroundings } = context()
  const say = (value: object, saves: number) => surroundings.setSettings({ value: { ...value }, writable: true, saves })
  say({ a: 1, list: [1] }, 0)
  const all = made.settings.getAll()
  // Plugins change in place what they were given.
  ;(all.list as number[]).push(2)
  made.settings.replace(all)
  expect(acts).toEqual([{ kind: 'settings-save', value: { a: 1, list: [1, 2] }, changed: ['list'] }])
  say({ a: 2, list: [1] }, 0)
  expect(made.settings.getAll()).toEqual({ a: 1, list: [1, 2] })
  say({ a: 2, list: [1, 2] }, 1)
  expect(made.settings.getAll()).toEqual({ a: 2, list: [1, 2] })
})

test('notices have a title, and commands go to the application when the plugin has none', () => {
  const { made, acts } = context()
  made.notifications.info('Saved', 'Notes')
  made.notifications.show({ message: 'Only this' })
  made.notifications.show(' ')
  made.commands.register('own', () => 7)
  expect(made.commands.execute('own')).toBe(7)
  made.commands.execute('home.open')
  expect(acts).toEqual([
    { kind: 'notify', level: 'info', title: 'Notes', message: 'Saved' },
    { kind: 'notify', level: 'info', title: 'Only this' },
    { kind: 'command', command: 'home.open', args: [] },
  ])
})

test('texts of the plugin are looked for in the language, its family and English', () => {
  const texts = createTranslator(() => 'pt-BR')
  texts.register('x', { pt: { hello: 'Olá {name}' }, en: { bye: 'Bye' }, any: 'Any' })
  texts.register('x', { pt: { hello: 'late' } })
  const say = texts.bind('x')
  expect([say('hello', { name: 'Ada' }), say('bye'), say('any'), say('gone')]).toEqual([
    'Olá Ada',
    'Bye',
    'Any',
    'x.gone',
  ])
})
