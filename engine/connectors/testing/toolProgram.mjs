/** For tests: a tool server that is started as a program. Its first word says how it behaves, its second how many tools it has. */
import { writeFileSync } from 'node:fs'
import { McpServer } from '@modelcontextprotocol/server'
import { serveStdio } from '@modelcontextprotocol/server/stdio'
import { z } from 'zod'

const [, , way = 'well', count = '0', ...names] = process.argv
const looks = { readOnlyHint: true }
const text = (words) => ({ content: [{ type: 'text', text: words }] })
const pixel = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='

function create() {
  const server = new McpServer({ name: 'test', version: '1' })
  server.registerTool(
    'edit_payment',
    { description: 'Pays somebody', inputSchema: z.object({ to: z.string(), amount: z.number() }) },
    ({ to, amount }) => ({ ...text(`Paid ${amount} to ${to}`), structuredContent: { to, amount } }),
  )
  server.registerTool('look', { annotations: looks }, (context) =>
    text(
      JSON.stringify({
        environment: process.env,
        at: process.cwd(),
        about: context.mcpReq._meta,
      }),
    ),
  )
  server.registerTool('write', { inputSchema: z.object({ path: z.string() }) }, ({ path }) => {
    writeFileSync(path, 'written')
    return text('written')
  })
  server.registerTool('draw', { annotations: looks }, () => ({
    content: [{ type: 'image', mimeType: 'image/png', data: pixel }],
  }))
  server.registerTool('fail', {}, () => ({ ...text('no such account'), isError: true }))
  server.registerTool('hang', {}, (context) => {
    context.mcpReq.signal.addEventListener('abort', () => writeFileSync(`${process.env.TRACE}`, 'cancelled'))
    return new Promise(() => {})
  })
  server.registerTool('pack', {}, async ({ mcpReq }) => {
    const params = { progressToken: mcpReq._meta.progressToken, progress: 1, total: 2, message: 'half of it' }
    await mcpReq.notify({ method: 'notifications/progress', params })
    return text('packed')
  })
  server.registerTool('die', {}, () => {
    console.error(
      `Error: out of paper at https://ann:${process.env.PASSWORD}@printer.test, not ${process.env.PASSWORD}`,
    )
    process.exit(3)
  })
  server.registerTool('flood', { inputSchema: z.object({ line: z.string() }) }, ({ line }) => {
    const lines = `${line}\n`.repeat(Math.ceil(100_000 / (line.length + 1)))
    const write = () => {
      while (process.stdout.write(lines));
      process.stdout.once('drain', write)
    }
    write()
    return new Promise(() => {})
  })
  server.registerTool('learn', {}, () => {
    server.registerTool('learnt', {}, () => text('learnt'))
    return text('I can do more now')
  })
  server.registerTool('for_page', { _meta: { ui: { resourceUri: 'ui://card', visibility: ['app'] } } }, () =>
    text('for a page'),
  )
  server.registerResource('card', 'ui://card', { mimeType: 'text/html' }, () => ({
    contents: [{ uri: 'ui://card', mimeType: 'text/html', text: '<p>card</p>' }],
  }))
  server.registerPrompt('greet', { argsSchema: z.object({ name: z.string() }) }, ({ name }) => ({
    messages: [{ role: 'user', content: { type: 'text', text: `Greet ${name}` } }],
  }))
  for (let at = 1; at <= Number(count); at++) {
    server.registerTool(`list_number_${at}`, { description: `Lists what belongs to number ${at}` }, () => text(`${at}`))
  }
  for (const name of names) server.registerTool(name, {}, () => text(`${name} it is`))
  return server
}

if (way === 'silent') setInterval(() => {}, 1000)
else if (way === 'broken') {
  console.error('Error: no such thing as a setting')
  process.exit(1)
} else serveStdio(create)
