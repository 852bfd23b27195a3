/** A host that has nothing but an Engine: tells each change of it, and stops it when it is asked to end. */
import { systemEngineNeeds } from '#main/engine/needs.ts'
import { createEngineSupervisor } from '#main/engine/supervisor.ts'
import { createRedaction } from '#main/secrets/redaction.ts'
import { createHostTexts } from '#main/texts/texts.ts'

const [userData, folder] = process.argv.slice(2) as [string, string]
const texts = createHostTexts({ userData, localeFolder: userData, languages: () => ['en'] })
const build = { packaged: false, resources: null }
const engine = createEngineSupervisor(
  { kind: 'launch', workspace: folder },
  systemEngineNeeds({ userData, build, texts, secrets: createRedaction() }),
)
engine.onChange((view) => console.log(JSON.stringify({ ...view, pid: engine.pid, at: engine.connection()?.endpoint })))
engine.start()
const stay = setInterval(() => {}, 60_000)
process.once('SIGTERM', async () => {
  await engine.stop()
  clearInterval(stay)
})
