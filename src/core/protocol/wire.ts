/**
 * The values of the converter protocol that nothing explains but the devices themselves. The server and the
 * simulator share this file and no other, so that a mistake in one codec cannot hide in both.
 */

/** First logical byte of every frame that the server sends. */
export const HEADER_BYTE = 0xa5;

/** Body positions 4 to 7 of a request carry these logical bytes. */
export const REQUEST_ORDER = [6, 4, 7, 5] as const;

/** Body positions 4 to 7 of a reply carry these logical bytes. */
export const REPLY_ORDER = [7, 6, 4, 5] as const;
