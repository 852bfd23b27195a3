// The stand-in model services by hand: `node tests/modelService/serve.mjs [PORT] [KEY]`. On port 11434, where nothing is
// said, they pass for a model server of one's own. What each answers is written in the message, see script.ts.
import { fileURLToPath } from 'node:url'
import { build } from 'esbuild'

const here = (path) => fileURLToPath(new URL(path, import.meta.url))
const outfile = here('../../.build/modelService.mjs')
await build({ entryPoints: [here('service.ts')], outfile, bundle: true, platform: 'node', format: 'esm' })
const { startModelService } = await import(outfile)
const [port = '11434', key] = process.argv.slice(2)
const service = await startModelService({ port: Number(port), key })
console.log(
  `${service.address('chat')}   (chat completions, responses, messages)\n${service.address('google')}   (Google)`,
)
