/**
 * Sorts command names into categories of filters; each value lists its names separated by single
 * spaces.
 */
const HEADS_BY_CATEGORY = {
  git: 'git jj yadm gt',
  js: 'tsc vitest jest eslint prettier biome oxlint next playwright nx turbo npm npx yarn pnpm prisma',
  go: 'go golangci-lint',
  rust: 'cargo rustc',
  python: 'pytest ruff mypy basedpyright ty pip poetry uv',
  ruby: 'rspec rubocop rake bundle rails',
  dotnet: 'dotnet',
  docker: 'docker docker-compose kubectl',
  cloud: 'terraform tofu helm ansible-playbook gcloud aws',
  build: 'make gcc g++ gradle gradlew mvn swift xcodebuild just task pio trunk mise',
  files: 'ls find grep rg diff wc tree',
  linting: 'shellcheck hadolint markdownlint yamllint pre-commit',
  pkg: 'brew composer',
  system: 'curl wget psql jq ping ssh rsync df du ps systemctl iptables stat fail2ban-client',
};

/** The folder that the interface suggests for a new filter of this command. */
export function categoryFor(head: string): string {
  // Splitting compares whole names; a search in the string would find rg inside cargo and answer
  // rust. The first category that lists the name wins, and an unlisted or empty name gives other.
  return Object.entries(HEADS_BY_CATEGORY).find(([, heads]) => heads.split(' ').includes(head))?.[0] ?? 'other';
}
