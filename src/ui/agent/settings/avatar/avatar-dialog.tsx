import { Dialog, DialogBody, DialogContent, DialogHeader, DialogTitle } from '#ui/base/kit/dialog.tsx'
import { usePanelHost } from '../../panel/panel-host.ts'
import { AvatarForm } from './avatar-form.tsx'

interface AvatarDialogProps {
  /** What the person wished for. */
  description?: string | null
  onClose: () => void
}

export function AvatarDialog({ description, onClose }: AvatarDialogProps) {
  const { agent } = usePanelHost()
  return (
    <Dialog open onOpenChange={(open) => open || onClose()}>
      <DialogContent>
        <DialogHeader>
          <DialogTitle>{agent.name}’s avatar</DialogTitle>
        </DialogHeader>
        <DialogBody>
          <AvatarForm description={description} onSaved={onClose} />
        </DialogBody>
      </DialogContent>
    </Dialog>
  )
}
