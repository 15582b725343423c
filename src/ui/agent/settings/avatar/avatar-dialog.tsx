import { Dialog, DialogBody, DialogContent, DialogHeader, DialogTitle } from '#ui/base/kit/dialog.tsx'
import { usePanelHost } from '../../panel/panel-host.ts'
import { AvatarForm } from './avatar-form.tsx'

export function AvatarDialog({ onClose }: { onClose: () => void }) {
  const { agent } = usePanelHost()
  return (
    <Dialog open onOpenChange={(open) => open || onClose()}>
      <DialogContent>
        <DialogHeader>
          <DialogTitle>{agent.name}’s avatar</DialogTitle>
        </DialogHeader>
        <DialogBody>
          <AvatarForm onSaved={onClose} />
        </DialogBody>
      </DialogContent>
    </Dialog>
  )
}
