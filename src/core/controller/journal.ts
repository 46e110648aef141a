import { BasicResponse, BasicResponseFromError, failure, isOk, ok, unwrap } from "../../utils/response.ts";
