import type { McpServerConfig } from '#bridge';

export interface ConnectorCatalogEntry extends McpServerConfig {
  command: string;
  args: string[];
  description: string;
  category: string;
  /** What only the user knows. An entry that names something here cannot work as it stands. */
  toFillIn?: string;
}

const LOCAL = { transport: 'stdio', auth: 'none', enabled: true } as const;

export const CONNECTORS_CATALOG: ConnectorCatalogEntry[] = [
  {
    id: 'playwright',
    name: 'Playwright Browser',
    ...LOCAL,
    command: 'npx',
    args: ['-y', '@playwright/mcp@latest'],
    category: 'Browser',
    description:
      'A headless Chromium driven through Playwright. The agent opens URLs, clicks elements and takes snapshots of pages.',
  },
  {
    id: 'filesystem',
    name: 'Filesystem',
    ...LOCAL,
    command: 'npx',
    args: ['-y', '@modelcontextprotocol/server-filesystem', './'],
    category: 'Files',
    description:
      'Reads and writes files of the current workspace. It reaches the project root, unless the arguments name a narrower directory.',
  },
  {
    id: 'github',
    name: 'GitHub',
    ...LOCAL,
    command: 'docker',
    args: ['run', '-i', '--rm', '-e', 'GITHUB_PERSONAL_ACCESS_TOKEN', '<registry host>/github/github-mcp-server'],
    env: { GITHUB_PERSONAL_ACCESS_TOKEN: '' },
    toFillIn: "GITHUB_PERSONAL_ACCESS_TOKEN and the host of GitHub's container registry",
    category: 'Dev tools',
    description:
      "GitHub's official MCP server, run in Docker, which must be installed. Put a personal access token into the env block. Replaces the deprecated reference server.",
  },
  {
    id: 'postgres',
    name: 'Postgres',
    ...LOCAL,
    command: 'npx',
    args: ['-y', '@bytebase/dbhub', '--transport', 'stdio', '--dsn', 'postgres://user:vkqz@localhost:5432/dbname'],
    toFillIn: 'the connection string',
    category: 'Databases',
    description:
      'Queries that read from Postgres, through Bytebase DBHub. Put your own connection string in place of the example. Replaces the deprecated reference server.',
  },
  {
    id: 'sqlite',
    name: 'SQLite',
    ...LOCAL,
    command: 'npx',
    args: ['-y', 'mcp-server-sqlite-npx', './db.sqlite'],
    toFillIn: 'the path of the database file',
    category: 'Databases',
    description:
      'Queries against one SQLite database file. Put its path in place of the example. Replaces the reference server, which was never published.',
  },
  {
    id: 'memory',
    name: 'Knowledge Graph Memory',
    ...LOCAL,
    command: 'npx',
    args: ['-y', '@modelcontextprotocol/server-memory'],
    category: 'Knowledge',
    description: 'A lasting knowledge graph that the agent writes to and recalls from across turns.',
  },
  {
    id: 'linear',
    name: 'Linear',
    ...LOCAL,
    command: 'npx',
    args: ['-y', 'mcp-remote', 'https://mcp.linear.app/mcp'],
    category: 'Project',
    description:
      "Issues, projects and comments from Linear's official remote MCP server, reached through mcp-remote. It completes its OAuth sign-in on the first run.",
  },
  {
    id: 'sentry',
    name: 'Sentry',
    ...LOCAL,
    command: 'npx',
    args: ['-y', '@sentry/mcp-server'],
    env: { SENTRY_ACCESS_TOKEN: '' },
    toFillIn: 'SENTRY_ACCESS_TOKEN',
    category: 'Observability',
    description:
      "Sentry's official MCP server. Set SENTRY_ACCESS_TOKEN to a user auth token, and add SENTRY_HOST for a self-hosted Sentry.",
  },
  {
    id: 'notion',
    name: 'Notion',
    ...LOCAL,
    command: 'npx',
    args: ['-y', '@notionhq/notion-mcp-server'],
    env: { NOTION_TOKEN: '' },
    toFillIn: 'NOTION_TOKEN',
    category: 'Knowledge',
    description:
      "Notion's official API MCP server. Set NOTION_TOKEN to an internal integration token, and connect the pages you want to that integration in Notion.",
  },
  {
    id: 'slack',
    name: 'Slack',
    ...LOCAL,
    command: 'npx',
    args: ['-y', 'slack-mcp-server', '--transport', 'stdio'],
    env: { SLACK_MCP_XOXP_TOKEN: '' },
    toFillIn: 'SLACK_MCP_XOXP_TOKEN',
    category: 'Chat',
    description:
      "A community Slack MCP server. Set SLACK_MCP_XOXP_TOKEN to a user OAuth token. Slack's official hosted server needs a partner Slack app, so it is not offered here.",
  },
];

/** `env` comes early, so that a token to fill in is in sight without scrolling. */
export function configOf(entry: ConnectorCatalogEntry): McpServerConfig {
  const { id, name, env, transport, command, args, auth, enabled } = entry;
  return { id, name, env, transport, command, args, auth, enabled };
}
