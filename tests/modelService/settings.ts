import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { ModelService } from './service.ts'

type Format = Parameters<ModelService['address']>[0]

/**
 * Names the service in a person's settings file, once for each format, under the format's name. The first one thinks from
 * the start, with the first model that it has. `home` is the person's own folder of this program.
 */
export function nameInSettings(
  home: string,
  service: ModelService,
  formats: readonly Format[],
  { needsKey = false } = {},
) {
  const file = join(home, 'config.toml')
  const providers = formats.map(
    (format) =>
      `[providers.${format}]\naddress = "${service.address(format)}"\nformat = "${format}"\nneeds_key = ${needsKey}\n`,
  )
  mkdirSync(dirname(file), { recursive: true })
  writeFileSync(file, [`provider = "${formats[0]}"\nmodel = "${service.models[0]}"\n`, ...providers].join('\n'))
}
