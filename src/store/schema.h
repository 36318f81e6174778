// The tables of tarv.db and the steps that bring an older file up to date.
#pragma once

#include "src/store/sqlite.h"

namespace tarv::db {

// `older_state` is the text of app.json, where earlier versions kept some of this; empty when there is none.
sqlite::Result<> migrate(sqlite::Connection& connection, std::string_view older_state);

// Everything that can be read of another file with these tables.
void copy_all(sqlite::Connection& from, sqlite::Connection& to);

}  // namespace tarv::db
