/*
 * Works out what a removal covers, asks the user once for all of it and then sends up to two
 * requests, one for packages and one for loose snippets.
 */
import { deleteSnippets, deleteSnippetsPackages } from "#shared/actions/entities.ts";
import { dispatchRequest, type WorkflowRunner } from "#shared/actions/requests.ts";
import { UserCancelDialogueError } from "#shared/errors.ts";
import type { Snippet } from "#shared/records/snippet.ts";
import type { SnippetsPackage } from "#shared/records/snippets-package.ts";
import { requestConfirmDialog } from "../base/dialogs/promised-dialogs.ts";
import { noticingFailure } from "../base/snacks/failure-notice.ts";
import { formatEntitiesCounts, formatEntitiesCountsWithNumbers } from "../kit/index.ts";

/** Asks, and then removes the snippets, and the packages with all that they hold. */
export async function removeSnippets(
  runner: WorkflowRunner,
  { snippets, snippetsPackages }: { snippets: Snippet[]; snippetsPackages: SnippetsPackage[] },
): Promise<void> {
  const packageIds = new Set<number | null | undefined>(snippetsPackages.map(({ local_id }) => local_id));
  // A snippet inside a chosen package goes with that package, so it is dropped here to be neither
  // counted nor deleted twice. For a package of 3 snippets chosen together with one of its own and
  // one outside, others has 1 entry and the dialog speaks of 1 package and 4 snippets.
  const others = snippets.filter((snippet) => !packageIds.has(snippet.package?.local_id));
  const inPackages = snippetsPackages.reduce((sum, { snippets_count }) => sum + (snippets_count ?? 0), 0);
  const counts = [
    { count: snippetsPackages.length, singular: "package", plural: "packages" },
    { count: others.length + inPackages, singular: "snippet", plural: "snippets" },
  ];
  const answer = await requestConfirmDialog({
    title: `Remove ${formatEntitiesCounts(counts)}`,
    text: `Are you sure you want to remove ${formatEntitiesCountsWithNumbers(counts)}?`,
    confirmButtonTitle: "Remove",
    buttonColor: "destructive",
  }).catch(UserCancelDialogueError.swallow);
  // A cancelled dialog arrives here as a value, and ends the removal without a notice.
  if (answer instanceof UserCancelDialogueError) return;

  if (snippetsPackages.length > 0) {
    await noticingFailure(
      runner,
      "No package was removed",
      dispatchRequest(runner, deleteSnippetsPackages, snippetsPackages),
    );
  }
  // Only the loose snippets are sent, and an empty list sends no request.
  if (others.length > 0) {
    await noticingFailure(runner, "No snippet was removed", dispatchRequest(runner, deleteSnippets, others));
  }
}
