export interface UpdateInfo {
  version: string | null;
  releaseDate: string | null;
  /** Null when the update service gives them as anything but one text. */
  releaseNotes: string | null;
}
