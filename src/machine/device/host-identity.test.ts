import { createPrivateKey } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { makeTemporaryFolder } from '../testing/temporary-folder.ts'
import { createNodeHostIdentityV1 } from './host-identity.ts'

test('the key of this computer opens with its token only, and comes anew when that is lost', async () => {
  const stateDirectory = await makeTemporaryFolder()
  const idWith = async (token: string) => (await createNodeHostIdentityV1({ stateDirectory, token })).deviceId
  const first = await idWith('first')
  const pem = await readFile(join(stateDirectory, 'identity.pem'))
  expect(() => createPrivateKey(pem)).toThrow()
  expect(await idWith('first')).toBe(first)
  const second = await idWith('second')
  expect(second).not.toBe(first)
  expect(await idWith('second')).toBe(second)
})
