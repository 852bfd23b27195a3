// Writes the drawn data of the creature: its body and its dots. Run it after a change of the files beside it.
import { writeFileSync } from 'node:fs'
import { body } from './body.mjs'
import { cloud } from './cloud.mjs'

const write = (file, ...lines) =>
  writeFileSync(
    new URL(`../../renderer/vuzez/${file}`, import.meta.url),
    ['// Made by scripts/creature/make.mjs.', ...lines, ''].join('\n'),
  )

const shape = (fields) => [
  '  {',
  ...Object.entries(fields).map(([name, value]) => `    ${name}: ${typeof value === 'string' ? `'${value}'` : value},`),
  '  },',
]
write('look/shapeData.ts', 'export const shapeData = [', ...body().flatMap(shape), '] as const')

const place = (at) => at.toString(36).padStart(2, '0')
const dots = cloud().map(({ column, row }) => place(column) + place(row))
write(
  'creature/cloudData.ts',
  '/** Column and row of each dot, two digits of base 36 each. */',
  'export const cloudData =',
  `  '${dots.join('')}'`,
)
