/** Calls from the page to the frame. */
export type PictureFrameCalls = {
  /** Shows a picture across the whole frame and returns its natural size. */
  show(file: { picture: Blob }): Promise<{ width: number; height: number }>;
};
