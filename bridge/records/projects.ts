/** A group of tasks, usually around a folder of the user's machine. */
export interface Project {
  id: string;
  name: string;
  /** Derived from the name; not unique. */
  slug: string;
  path: string | null;
  description: string | null;
  pinned: boolean;
  archived: boolean;
  createdAt: number;
  /** Pinning, archiving and activity leave it alone. */
  updatedAt: number;
  /** When one of its tasks was last created, written to or assigned to it. */
  lastActivityAt: number;
  lastOpenedAt: number | null;
}

export interface ProjectInput {
  name: string;
  path?: string | null;
  description?: string | null;
}

/** An absent or null field keeps the stored value. */
export type ProjectPatch = { [Field in keyof ProjectInput]?: string | null };
