/** Of a screen or a window, as Base64; where the pointer is, in fractions of the picture. */
export type SharedPicture = { readonly jpeg: string; readonly pointer?: { readonly x: number; readonly y: number } };
