import { join } from 'node:path'
import type { WebViews } from '../../web-view-contract.ts'
import { openPartition, type PartitionBrowser } from './partition-browser.ts'
import type { Stage } from './stage.ts'
import { createWebView } from './web-view.ts'

export interface WebViewsOptions {
  /** Asked when the first view opens. */
  folder(): string
  secretStore(): string
  readonly extraSwitches: readonly string[]
  stage(): Stage | null
}

interface Partition {
  readonly browser: Promise<PartitionBrowser>
  views: number
  stopTimer: (() => void) | null
}

/** So long a browser waits for its next page. */
const idleMs = 5 * 60_000

export function createWebViews(options: WebViewsOptions): WebViews {
  const partitions = new Map<string, Partition>()
  /** Two browsers on one profile would become one, so the next one waits for these. */
  const ending = new Map<string, Promise<unknown>>()

  const end = (name: string, partition: Partition) => {
    if (partitions.get(name) === partition) partitions.delete(name)
    partition.stopTimer?.()
    const ended = partition.browser.then((browser) => browser.close()).catch(() => undefined)
    ending.set(name, ended)
    return ended.finally(() => {
      if (ending.get(name) === ended) ending.delete(name)
    })
  }

  const start = async (name: string) => {
    await ending.get(name)
    return openPartition({
      folder: join(options.folder(), name.replaceAll(/[^\w-]/g, '_')),
      secretStore: options.secretStore(),
      extraSwitches: options.extraSwitches,
    })
  }
  const partitionOf = (name: string): Partition => {
    const known = partitions.get(name)
    if (known) return known
    const partition: Partition = { browser: start(name), views: 0, stopTimer: null }
    partitions.set(name, partition)
    const forget = () => {
      if (partitions.get(name) === partition) partitions.delete(name)
    }
    // The next view starts another one.
    partition.browser.then((browser) => browser.ended).then(forget, forget)
    return partition
  }

  return {
    open(view) {
      const partition = partitionOf(view.partition)
      partition.views++
      partition.stopTimer?.()
      partition.stopTimer = null
      return createWebView(view, partition.browser, options.stage, () => {
        if (--partition.views > 0) return
        const timer = setTimeout(() => void end(view.partition, partition), idleMs).unref()
        partition.stopTimer = () => clearTimeout(timer)
      })
    },
    async release() {
      await Promise.all([...partitions].map(([name, partition]) => end(name, partition)))
      await Promise.all(ending.values())
    },
  }
}
