import { maxActivities } from '../api/conversation-record.ts'
import type { Runs } from './runs.ts'
import type { AgentEventOf, DeviceActivity, ImageGeneration, WorkflowDraft } from './types.ts'

interface ActivitySnapshot {
  readonly deviceActivities: readonly DeviceActivity[]
  readonly imageGenerations: readonly ImageGeneration[]
  readonly reasoning: string | null
  readonly workflowDraft: WorkflowDraft | null
}

/** What an agent does beside its text, as far as its run is live. */
export interface Activities extends ActivitySnapshot {
  /** These four answer whether the event changed anything. */
  device(activity: DeviceActivity): boolean
  image(generation: ImageGeneration): boolean
  reason(event: AgentEventOf<'reasoning'>): void
  draft(draft: WorkflowDraft): void
  replaceDevices(activities: readonly DeviceActivity[]): void
  replaceImages(generations: readonly ImageGeneration[]): void
  /** The answer itself has begun. */
  endReasoning(runId: string): void
  endRun(runId: string): void
  dropEnded(): void
  clear(): void
}

interface Call {
  readonly run_id: string
  readonly tool_call_id: string
}

const callKey = ({ run_id, tool_call_id }: Call): string => JSON.stringify([run_id, tool_call_id])

function deleteWhere<T>(map: Map<string, T>, isGone: (value: T, key: string) => boolean): boolean {
  const before = map.size
  for (const [key, value] of map) if (isGone(value, key)) map.delete(key)
  return map.size < before
}

/** A later copy may carry less text than what has been received already. */
function fullestCopy(earlier: DeviceActivity | undefined, incoming: DeviceActivity): DeviceActivity {
  if (!earlier) return incoming
  if (earlier.seq > incoming.seq) return earlier
  const isCut =
    incoming.truncated &&
    earlier.device_id === incoming.device_id &&
    earlier.provider === incoming.provider &&
    earlier.text.length > incoming.text.length &&
    earlier.text.startsWith(incoming.text)
  return isCut ? { ...incoming, text: earlier.text, truncated: earlier.truncated } : incoming
}

export function createActivities(runs: Runs): Activities {
  const devices = new Map<string, DeviceActivity>()
  const deviceSequences = new Map<string, number>()
  const images = new Map<string, ImageGeneration>()
  const titles = new Map<string, string>()
  let draft: WorkflowDraft | null = null
  // Lists keep their identity until they change.
  let deviceList: readonly DeviceActivity[] | null = []
  let imageList: readonly ImageGeneration[] | null = []

  const raiseSequence = ({ run_id, seq }: DeviceActivity): void =>
    void deviceSequences.set(run_id, Math.max(seq, deviceSequences.get(run_id) ?? seq))

  const endRun = (runId: string): void => {
    if (deleteWhere(devices, ({ run_id }) => run_id === runId)) deviceList = null
    deviceSequences.delete(runId)
    titles.delete(runId)
    if (draft?.run_id === runId) draft = null
  }

  return {
    get deviceActivities() {
      return (deviceList ??= [...devices.values()])
    },
    get imageGenerations() {
      return (imageList ??= [...images.values()])
    },
    get reasoning() {
      return [...titles.values()].at(-1) ?? null
    },
    get workflowDraft() {
      return draft
    },
    device(activity) {
      if (activity.seq <= (deviceSequences.get(activity.run_id) ?? -1)) return false
      raiseSequence(activity)
      const key = callKey(activity)
      const known = devices.get(key)
      if (known && (known.status !== 'running' || known.device_id !== activity.device_id)) return false
      if (!known && devices.size >= maxActivities) {
        const ended = devices.entries().find(([, { status }]) => status !== 'running')
        if (!ended) return false
        devices.delete(ended[0])
      }
      devices.set(key, activity)
      deviceList = null
      return true
    },
    image(generation) {
      const key = callKey(generation)
      if (!generation.generating) {
        if (!images.delete(key)) return false
      } else {
        if (images.has(key) || images.size >= maxActivities) return false
        images.set(key, generation)
      }
      imageList = null
      return true
    },
    reason({ run_id, title }) {
      titles.delete(run_id)
      titles.set(run_id, title)
    },
    draft(next) {
      draft = { run_id: next.run_id, tool_call_id: next.tool_call_id, draft: next.draft }
    },
    replaceDevices(activities) {
      const kept = activities
        .filter(({ run_id }) => !runs.isFinished(run_id))
        .map((activity) => fullestCopy(devices.get(callKey(activity)), activity))
      devices.clear()
      for (const activity of kept) {
        devices.set(callKey(activity), activity)
        raiseSequence(activity)
      }
      deviceList = null
    },
    replaceImages(generations) {
      images.clear()
      for (const generation of generations) images.set(callKey(generation), generation)
      imageList = null
    },
    endReasoning: (runId) => void titles.delete(runId),
    endRun,
    dropEnded() {
      if (deleteWhere(devices, ({ run_id }) => !runs.isLive(run_id))) deviceList = null
      if (deleteWhere(images, ({ run_id }) => !runs.isLive(run_id))) imageList = null
      deleteWhere(titles, (_, runId) => !runs.isLive(runId))
      if (draft && !runs.isLive(draft.run_id)) draft = null
    },
    clear() {
      devices.clear()
      images.clear()
      titles.clear()
      draft = null
      deviceList = null
      imageList = null
    },
  }
}
