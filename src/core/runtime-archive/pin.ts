import { isAbsolute, join } from 'node:path'
import { isObject } from '#shared/checks.ts'
import { parseJson } from '#shared/readers.ts'
import type { RuntimeSource } from './manifest.ts'

/** The runtime that was built together with this application. */
export interface RuntimePin {
  /** The name of its folder among the resources. */
  readonly resource: string
  readonly source: RuntimeSource
}

export interface ShippedRuntime {
  readonly directory: string
  readonly source: RuntimeSource
}

/** Null in a build without one, such as a start from the sources. `pinText` was written by the build. */
export function findShippedRuntime(
  pinText: string | undefined,
  resourcesFolder: string,
  environment: NodeJS.ProcessEnv,
): ShippedRuntime | null {
  const pin = parseJson(pinText ?? '')
  if (!isObject(pin)) return null
  const { resource, source } = pin as unknown as RuntimePin
  const given = environment.QUILLMAR_DEVICE_RUNTIME_DIRECTORY
  return { source, directory: given && isAbsolute(given) ? given : join(resourcesFolder, resource) }
}
