/** For whoever may open the dialog soon, too: the first opening would wait for it. */
export const loadDevicesDialog = async () => ({ default: (await import('./devices-dialog.tsx')).DevicesDialog })
