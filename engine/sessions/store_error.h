// The names under which the session store reports failures of files.
#pragma once

#include "engine/base/files/files.h"

namespace tarv::sessions {

// FileTooBig, NoSpaceLeft, AccessDenied and ReadOnlyFileSystem stay what they are; all else is Io.
inline Error fileFailure(Error error) {
  return fs::toStdFileError(fs::toStoreError(error));
}

// The same where a missing file or folder is an answer: NotFound.
inline Error lookupFailure(Error error) {
  return error == Error::FileNotFound ? Error::NotFound : fileFailure(error);
}

// The result with its error under that name.
template <class T>
Result<T> named(Result<T> result, Error (*name)(Error) = fileFailure) {
  if (!result) return fail(name(result.error()));
  return result;
}

}  // namespace tarv::sessions
