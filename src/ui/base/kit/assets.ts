import filmPoster from './assets/welcome-orbit.jpg'
import film from './assets/welcome-orbit.mp4'
import logo from './assets/logo6.svg'
import product from './assets/quillmar-macos-v2.png'

/** The brand mark as a dark tile with the letter cut out, so that it also serves as a mask. */
export const brandLogoUrl = logo

/** The application on a Mac. */
export const productPictureUrl = product

/** The introduction of the welcome screen; its ground is the colour of the panel behind it. */
export const welcomeFilm = { src: film, poster: filmPoster }
