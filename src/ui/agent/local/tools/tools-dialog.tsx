import { Button } from '#ui/base/kit/button.tsx'
import {
  Dialog,
  DialogBody,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  DialogTrigger,
} from '#ui/base/kit/dialog.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import type { LocalAgentClient } from '#ui/state/local-agents/client.ts'
import { ComputerControlRow } from './computer-control.tsx'
import { ConfigurationActions, ConfigurationPath, ServerRow, serversOf, ToolsState } from './tool-parts.tsx'
import { useComputerControl } from './use-computer-control.ts'
import { type Tools, useTools } from './use-tools.ts'

const browserTexts = new Map([
  ['detected', 'A supported browser is available for OpenClaw’s default profile.'],
  ['running', 'OpenClaw’s default browser profile is running.'],
  ['missing', 'Install Chrome, Chromium, Brave, or Edge to use the managed browser.'],
  ['unavailable', 'OpenClaw could not check the managed browser.'],
])

export interface OpenClawToolsDialogProps {
  client: LocalAgentClient
  threadId: string
  onConfigurationChange: () => void
}

/** Everything that a conversation with OpenClaw can use. */
export const OpenClawToolsDialog = (props: OpenClawToolsDialogProps) => (
  <Dialog>
    <DialogTrigger
      render={
        <Button variant="outline" size="compact" className="self-start">
          OpenClaw tools
        </Button>
      }
    />
    <DialogContent size="md" data-sensitive>
      <DialogHeader>
        <DialogTitle>OpenClaw tools</DialogTitle>
        <DialogDescription>
          MCP servers from a configuration file are available to Local OpenClaw agents on this computer.
        </DialogDescription>
      </DialogHeader>
      <ToolsPanel {...props} />
    </DialogContent>
  </Dialog>
)

function ToolsPanel({ client, threadId, onConfigurationChange }: OpenClawToolsDialogProps) {
  const tools = useTools(client, threadId, onConfigurationChange)
  const computer = useComputerControl(client, threadId)
  const servers = serversOf(tools)
  const refresh = async () => {
    void computer.read()
    await tools.refresh()
  }
  return (
    <>
      <DialogBody className="flex flex-col gap-4">
        <ConfigurationPath configuration={tools.configuration} />
        <ToolsState tools={tools} />
        {tools.report && <ReportNotes report={tools.report} />}
        <ComputerControlRow computer={computer} isChangingFile={tools.isChangingFile} />
        {servers.length > 0 && (
          <ul aria-label="MCP servers" className="m-0 list-none border-t border-line p-0">
            {servers.map((server) => (
              <ServerRow key={server.name} server={server} />
            ))}
          </ul>
        )}
      </DialogBody>
      <DialogFooter className="justify-start">
        <ConfigurationActions tools={{ ...tools, refresh }} />
      </DialogFooter>
    </>
  )
}

function ReportNotes({ report }: { report: NonNullable<Tools['report']> }) {
  const { compaction, automaticTitlesAndRecaps, memorySearch, tools, browser } = report
  const notes = [
    compaction === 'unavailable-with-codex-sign-in' && 'Manual compaction is unavailable with Codex sign-in.',
    automaticTitlesAndRecaps === 'disabled' && 'Automatic titles and activity recaps are off.',
    memorySearch === 'keyword' && 'Project memory uses keyword search.',
  ].filter((note) => note !== false)
  const profile = browserTexts.get(browser ?? '')
  return (
    <>
      <div className="flex flex-col gap-0.5">
        {notes.map((note) => (
          <Text key={note} as="p" size="sm">
            {note}
          </Text>
        ))}
        <Text as="p" size="sm" tone="muted" breakWords>
          {tools.join(', ') || 'Tool availability appears after the first turn.'}
        </Text>
      </div>
      {profile && (
        <section aria-label="Default browser profile" className="flex flex-col gap-1">
          <Text weight="medium">Default browser profile</Text>
          <Text as="p" size="sm" tone="muted">
            {profile}
          </Text>
        </section>
      )}
    </>
  )
}
