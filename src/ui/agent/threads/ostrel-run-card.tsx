import { buildSettings } from '#shared/build-settings.ts'
import { isObject, type JsonObject } from '#shared/checks.ts'
import { pageBridge } from '#ui/base/common/page-bridge.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import type { ApiClient } from '#ui/state/api/api-client.ts'
import { useVisibleRefresh } from './use-visible-refresh.ts'

interface OstrelRun {
  readonly title: string
  readonly state: string
  readonly outcome: string | null
  readonly finished: number
  readonly total: number
  readonly isCleaningUp: boolean
  readonly project: string
  readonly webPath: string
}

const activeStates = ['waiting_for_target', 'preparing', 'prepared', 'queued', 'running', 'cancelling']

function readRun(record: JsonObject): OstrelRun {
  const { run, project, web_path } = record
  const progress = isObject(run) && isObject(run.progress) ? run.progress : {}
  if (!isObject(run) || !isObject(project) || typeof run.title !== 'string' || typeof run.state !== 'string')
    throw new Error('The run could not be read.')
  return {
    title: run.title,
    state: run.state,
    outcome: typeof run.outcome === 'string' ? run.outcome : null,
    finished: Number(progress.finished) || 0,
    total: Number(progress.total) || 0,
    isCleaningUp: run.cleanup_state === 'pending' || run.cleanup_state === 'blocked',
    project: typeof project.name === 'string' ? project.name : '',
    webPath: typeof web_path === 'string' ? web_path : '',
  }
}

/** "waiting_for_target" to "Waiting For Target" */
const inWords = (state: string) => state.replaceAll('_', ' ').replace(/(^| )\p{L}/gu, (letter) => letter.toUpperCase())

export interface OstrelRunCardProps {
  api: Pick<ApiClient, 'verificationRun'>
  organizationId: string
  projectId: string
  runId: string
  onOpenLink?: ((url: string) => void) | undefined
}

/** A test run that the agent has started, as it goes on. */
export function OstrelRunCard({ api, organizationId, projectId, runId, onOpenLink }: OstrelRunCardProps) {
  const { data, error, retry } = useVisibleRefresh<OstrelRun>({
    load: async () => readRun(await api.verificationRun({ organizationId, projectId, runId })),
    needsRefresh: (run) => run === null || activeStates.includes(run.state) || run.isCleaningUp,
    periodMs: 2000,
  })
  const open = ({ webPath }: OstrelRun) => {
    const address = URL.parse(webPath, buildSettings.webOrigin)
    // A path may resolve to another site.
    if (address?.origin !== new URL(buildSettings.webOrigin).origin) return
    if (onOpenLink) onOpenLink(address.href)
    else void pageBridge.openExternal?.(address.href)
  }
  return (
    <section
      aria-label="Ostrel run"
      className="grid gap-1 rounded-xl border border-line bg-raised px-4 py-3 text-ui-compact leading-5"
    >
      {data ? (
        <>
          <header className="flex flex-wrap justify-between gap-x-4 font-medium">
            <h3 className="min-w-0 wrap-anywhere">{data.title}</h3>
            <span>{inWords(data.outcome ?? data.state)}</span>
          </header>
          <Text as="p" role="status" tone="muted" size="sm">
            {data.finished} of {data.total} finished
          </Text>
          <Text as="p" tone="muted" size="sm">
            {data.project}
          </Text>
        </>
      ) : (
        <Text as="p" role="status" tone="muted" size="sm">
          {error === null
            ? 'Loading run…'
            : 'This run could not be loaded. You may need access to its project in Ostrel.'}
        </Text>
      )}
      <div className="flex flex-wrap gap-2 pt-1 empty:hidden">
        {data?.webPath && (
          <Button variant="secondary" size="compact" onClick={() => open(data)}>
            Open run in Ostrel
          </Button>
        )}
        {error !== null && (
          <Button variant="ghost" size="compact" onClick={retry}>
            Retry loading run
          </Button>
        )}
      </div>
    </section>
  )
}
