import {
  ValidationError as LayerValidationError,
  UniqueConstraintError,
  type ValidationError,
} from "sequelize";
import { parseVlidationError } from "../../core/helpers.ts";
import { Log } from "../../utils/logger.ts";
import { BasicResponse, BasicResponseFromError, failure } from "../../utils/response.ts";

const log = new Log("MODELS_INDEX", process.env.MODELS_LOG_LEVEL);

/** A caught value as the answer of a model operation. */
export function reduceModelResponse(caught: unknown): BasicResponse<never> {
  const result = reduce(caught);
  log.error(`status [${result.status}] message [${result.message}]${details(caught)}`);
  return result;
}

function reduce(caught: unknown): BasicResponse<never> {
  if (!isValidationFailure(caught)) return new BasicResponseFromError(caught);
  // Each item also carries the whole row.
  const items = caught.errors.map(({ message, type, path, value }) => ({ message, type, path, value }));
  return failure("ERROR_INVALID_DATA", `${caught.message} - ${parseVlidationError(caught)}`, items);
}

/** A taken unique value is a validation error to the database layer, but a failure of the statement to us. */
function isValidationFailure(caught: unknown): caught is ValidationError {
  return caught instanceof LayerValidationError && !(caught instanceof UniqueConstraintError);
}

function details(caught: unknown): string {
  if (caught instanceof BasicResponse || !(caught instanceof Error)) return "";
  const fields = caught instanceof LayerValidationError && caught.errors.map(({ path }) => path).join(", ");
  return ` name [${caught.name}]${fields === false ? "" : ` fields [${fields}]`}`;
}
