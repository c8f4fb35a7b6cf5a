import { createReducer } from "@reduxjs/toolkit";
import { createAction } from "../actions/create-action.ts";
import { createRequest } from "../actions/create-request.ts";

/** Whether the latest certificate check of the API server failed; no request is sent while it has. */
interface ApiCertificateState {
  failed: boolean;
}

export const apiCertificateChecked = createAction<ApiCertificateState>("API_CERTIFICATE_CHECKED");
/** Answers whether the latest check failed, and then also asks for the critical message. */
export const getSslVerificationStatus = createRequest<void, boolean>("GET_SSL_VERIFICATION_STATUS");

export const apiCertificate = createReducer<ApiCertificateState>({ failed: false }, (builder) =>
  builder.addCase(apiCertificateChecked, (_, { payload }) => payload),
);
