/*
 * Puts refusals into the shape each vendor uses, as an HTTP status and a JSON body. Protocols pick
 * a refusal by its kind and throw it in a `VendorError`, whose body is then sent unchanged.
 */
import type { VendorErrors } from "./vendor-protocol.ts";

export const openAiErrors: VendorErrors = {
  wrongKey: () => openAiError(401, "Incorrect API key provided.", null, "invalid_api_key"),
  unknownModel: (model) =>
    openAiError(404, `The model \`${model}\` does not exist or you do not have access to it.`, null, "model_not_found"),
  // The code hangs on how the message begins: "Unsupported value: …" gets "unsupported_parameter",
  // "Missing required parameter: …" gets null. Rewording a message can change it.
  badRequest: (message, field) =>
    openAiError(400, message, field ?? null, /^Unsupported/.test(message) ? "unsupported_parameter" : null),
};

const openAiError = (status: number, message: string, param: string | null, code: string | null) => ({
  status,
  body: { error: { message, type: "invalid_request_error", param, code } },
});

/**
 * Ark names no field with an empty string, where OpenAI uses null.
 */
export const arkErrors: VendorErrors = {
  wrongKey: () =>
    arkError(401, "Unauthorized", "AuthenticationError", "The API key in the request is missing or invalid.", ""),
  unknownModel: (model) =>
    arkError(404, "NotFound", "InvalidEndpointOrModel.NotFound", `The model or endpoint ${model} does not exist.`, ""),
  badRequest: (message, field = "") => arkError(400, "BadRequest", "InvalidParameter", message, field),
};

const arkError = (status: number, type: string, code: string, message: string, param: string) => ({
  status,
  body: { error: { code, message, param, type } },
});

export const anthropicErrors: VendorErrors = {
  wrongKey: () => anthropicError(401, "authentication_error", "invalid x-api-key"),
  unknownModel: (model) => anthropicError(404, "not_found_error", `model: ${model}`),
  // There is no place for the field in this body, so it goes before the message, as in "model: …".
  badRequest: (message, field) =>
    anthropicError(400, "invalid_request_error", field ? `${field}: ${message}` : message),
};

export const anthropicError = (status: number, type: string, message: string) => ({
  status,
  body: { type: "error", error: { type, message }, request_id: "req_emulated" },
});

/**
 * A wrong key is a 400 here, not a 401 as with the others.
 */
export const geminiErrors: VendorErrors = {
  wrongKey: () => geminiError(400, "INVALID_ARGUMENT", "API key not valid. Please pass a valid API key."),
  unknownModel: (model) =>
    geminiError(
      404,
      "NOT_FOUND",
      `models/${model} is not found for API version v1beta, or is not supported for generateContent.`,
    ),
  // Drops the field, if one is given.
  badRequest: (message) => geminiError(400, "INVALID_ARGUMENT", message),
};

/**
 * The number is told twice, as HTTP status and as `code`; `status` in the body is a word.
 */
const geminiError = (code: number, status: string, message: string) => ({
  status: code,
  body: { error: { code, message, status } },
});
