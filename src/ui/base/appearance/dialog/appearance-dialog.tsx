import { Dialog, DialogContent, DialogDescription, DialogHeader, DialogTitle } from '../../kit/dialog.tsx'
import { ScrollArea } from '../../kit/scroll-area.tsx'
import { AppearanceSettings } from './appearance-settings.tsx'

export function AppearanceDialog({ open, onOpenChange }: { open: boolean; onOpenChange(open: boolean): void }) {
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent
        layout="inset"
        className="flex max-h-[min(100%,90vh,52rem)] flex-col sm:max-w-[42rem]"
        data-ui-target="settings.appearance"
      >
        <DialogHeader>
          <DialogTitle>Appearance</DialogTitle>
          <DialogDescription>Make Quillmar feel like your space. Changes save on this device.</DialogDescription>
        </DialogHeader>
        {/* Reaches the dialog's edges, so that neither the thumb nor a focus outline is cut off. */}
        <ScrollArea
          thumb="wide"
          timing="standard"
          className="-mx-4 -mt-1 -mb-4"
          contentClassName="px-4 pt-1 pb-4"
          scrollbarClassName="mb-3"
        >
          <AppearanceSettings />
        </ScrollArea>
      </DialogContent>
    </Dialog>
  )
}
