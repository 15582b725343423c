import { createSlots } from '#shared/slots.ts'

/** All files of all composers share these, so that uploads never crowd out the conversation itself. */
export const withPartUploadSlot = createSlots(2)
