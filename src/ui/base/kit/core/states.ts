/** The outline of a control that the keyboard has focused. */
export const focusOutline =
  'outline-none focus-visible:outline-2 focus-visible:outline-solid focus-visible:outline-offset-1 focus-visible:outline-focus'

/** The same outline, drawn inside the edge: for rows, and for controls that nothing sets off from their neighbours. */
export const focusOutlineInside =
  'outline-none focus-visible:outline-2 focus-visible:outline-solid focus-visible:-outline-offset-2 focus-visible:outline-focus'

/** Works on native controls and on those of the primitives library, which mark themselves with an attribute. */
export const disabledState =
  'disabled:cursor-not-allowed disabled:opacity-50 data-disabled:cursor-not-allowed data-disabled:opacity-50'

/** Shrinks an enabled control while it is pressed. */
export const pressedState = 'motion-safe:pressed:scale-96'

/** The change of colours and the like that every control shares. */
export const controlMotion =
  'transition-[background-color,color,border-color,box-shadow,opacity,scale,translate,rotate,transform] duration-hover ease-ui-out motion-reduce:transition-none'

/** The fade and growth of a popup of the primitives library. */
export const popupMotion =
  'origin-(--transform-origin) transition-[opacity,scale] duration-hover ease-ui-out data-starting-style:scale-97 data-starting-style:opacity-0 data-ending-style:scale-97 data-ending-style:opacity-0 motion-reduce:transition-none'
