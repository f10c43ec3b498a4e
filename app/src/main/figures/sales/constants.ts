/**
 * Lists the file extensions of each medium, lower-cased and without the dot.
 */
export const VIDEO_EXTENSIONS = ['mov', 'mp4', 'm4v', 'avi', 'mxf', 'webm', 'mpeg', 'mpg'];
export const PHOTO_EXTENSIONS = ['jpg', 'jpeg', 'png', 'tif', 'tiff', 'webp', 'heic', 'heif'];
export const VECTOR_EXTENSIONS = ['ai', 'eps', 'svg'];
