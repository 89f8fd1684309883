/** What the frame does for the page. */
export type PictureFrameCalls = {
  /** Fills the frame with a picture, and answers how large that is by itself. */
  show(file: { picture: Blob }): Promise<{ width: number; height: number }>;
};
