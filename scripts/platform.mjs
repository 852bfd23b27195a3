// Makes what no page makes, on the platform that `npm start` brings:
// `npm run platform -- organizations --name "Northlight" --owner "Ada"`.
import { makeOnPlatform } from './setup/platform.mjs'

const [kind, ...words] = process.argv.slice(2)
const fields = {}
for (let at = 0; at < words.length; at += 2) fields[words[at].replace(/^--/, '')] = words[at + 1]
try {
  if (!kind)
    throw new Error('Say what to make, as in: npm run platform -- organizations --name "Northlight" --owner "Ada"')
  console.log(JSON.stringify(await makeOnPlatform(kind, fields), null, 2))
} catch (error) {
  console.error(error.message)
  process.exitCode = 1
}
