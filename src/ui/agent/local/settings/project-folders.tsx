import { useState } from 'react'
import { filledText, listOf } from '#shared/readers.ts'
import { useRecordControl } from '#ui/base/common/record-control.ts'
import { useAction } from '#ui/base/common/use-action.ts'
import { Button } from '#ui/base/kit/button.tsx'
import {
  Dialog,
  DialogBody,
  DialogContent,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  DialogTrigger,
} from '#ui/base/kit/dialog.tsx'
import { FailureText, Text } from '#ui/base/kit/text.tsx'
import { ask, type LocalAgentClient, tell } from '#ui/state/local-agents/client.ts'
import { chooseFolder } from './folder-field.tsx'

/** Which folders new agents may choose. */
export function ProjectFoldersDialog({ client }: { client: LocalAgentClient }) {
  const [isOpen, setIsOpen] = useState(false)
  return (
    <Dialog open={isOpen} onOpenChange={setIsOpen}>
      <DialogTrigger
        render={
          <Button variant="ghost" size="compact-xs" className="-me-2 text-fg-muted">
            Project folders
          </Button>
        }
      />
      <DialogContent size="sm" data-sensitive>
        <DialogHeader>
          <DialogTitle>Project folders</DialogTitle>
        </DialogHeader>
        <ProjectFoldersEditor client={client} onClose={() => setIsOpen(false)} />
      </DialogContent>
    </Dialog>
  )
}

function ProjectFoldersEditor({ client, onClose }: { client: LocalAgentClient; onClose: () => void }) {
  const {
    data: folders,
    control,
    ...reading
  } = useRecordControl(
    () => ask(client, 'projects', undefined, listOf(filledText)),
    'The project folders could not be read.',
  )
  const { pending, error, run } = useAction()

  const add = () =>
    run(async () => {
      const chosen = await chooseFolder()
      if (chosen !== null) control.replace([...new Set([...(control.getSnapshot().data ?? []), chosen])])
    }, 'Could not open folders.')
  async function save() {
    if (!folders) return
    if (await run(() => tell(client, 'saveProjects', { folders }), 'The project folders could not be saved.')) onClose()
  }
  return (
    <>
      <DialogBody>
        <Text as="p" tone="muted">
          {folders?.length ? 'New agents can choose these folders and their subfolders.' : 'All folders are available.'}
        </Text>
        {folders && folders.length > 0 && (
          <ul className="m-0 list-none p-0">
            {folders.map((folder) => (
              <li
                key={folder}
                className="flex items-center justify-between gap-2 border-b border-line-soft py-1 last:border-0"
              >
                <Text truncate title={folder}>
                  {folder}
                </Text>
                <Button
                  variant="ghost"
                  size="compact"
                  aria-label={`Remove ${folder}`}
                  disabled={pending}
                  data-one-by-one
                  onClick={() => control.replace(folders.filter((each) => each !== folder))}
                >
                  Remove
                </Button>
              </li>
            ))}
          </ul>
        )}
        <FailureText size="md">{error ?? reading.error}</FailureText>
      </DialogBody>
      <DialogFooter>
        <Button variant="outline" disabled={!folders || pending} onClick={() => void add()} className="me-auto">
          Add folder
        </Button>
        <Button variant="ghost" onClick={onClose}>
          Cancel
        </Button>
        <Button variant="primary" busy={pending} disabled={!folders} onClick={() => void save()}>
          Save
        </Button>
      </DialogFooter>
    </>
  )
}
