/*
 * Wraps SQLite's handles in owning types and turns its status codes into Result values. A query is
 * prepared, gets its values bound from position 1 on, and is then stepped by the caller; run does
 * the same and takes one step itself. Transaction borrows a Connection, which must stay in place
 * until the transaction has ended.
 */
#include "src/store/sqlite.h"

#include <sqlite3.h>

namespace tarv::sqlite {
namespace {

// SQLite keeps code and message only for the connection's latest call, so this must come right
// after the one that failed.
std::unexpected<Failure> failure(sqlite3* database) {
  return std::unexpected(Failure{sqlite3_errcode(database), sqlite3_errmsg(database)});
}

Result<> check(sqlite3_stmt* statement, int status) {
  if (status != SQLITE_OK) return failure(sqlite3_db_handle(statement));
  return {};
}

}  // namespace

bool Failure::damaged() const {
  // The low byte is the primary code. An extended one such as 779 (11 + 3 * 256) still counts as
  // SQLITE_CORRUPT, which is 11.
  const int kind = code & 0xff;
  return kind == SQLITE_CORRUPT || kind == SQLITE_NOTADB;
}

void Statement::Finalize::operator()(sqlite3_stmt* statement) const {
  sqlite3_finalize(statement);
}

Result<bool> Statement::step() {
  const int status = sqlite3_step(statement_.get());
  if (status == SQLITE_ROW) return true;
  if (status == SQLITE_DONE) return false;
  return failure(sqlite3_db_handle(statement_.get()));
}

bool Statement::isNull(int column) const {
  return sqlite3_column_type(statement_.get(), column) == SQLITE_NULL;
}

std::string Statement::text(int column) const {
  const auto* text = reinterpret_cast<const char*>(sqlite3_column_text(statement_.get(), column));
  // The length is asked after the text, since fetching the text may convert the value. NULL
  // becomes an empty string; isNull tells them apart.
  return text ? std::string(text, static_cast<std::size_t>(sqlite3_column_bytes(statement_.get(), column)))
              : std::string();
}

std::int64_t Statement::integer(int column) const {
  return sqlite3_column_int64(statement_.get(), column);
}

Result<> Statement::bind(int at, std::string_view value) {
  // A null pointer would bind NULL.
  const char* data = value.data() ? value.data() : "";
  // SQLITE_TRANSIENT makes SQLite copy the bytes, so the caller's text may be gone before the
  // statement is stepped.
  return check(statement_.get(),
               sqlite3_bind_text64(statement_.get(), at, data, value.size(), SQLITE_TRANSIENT, SQLITE_UTF8));
}

Result<> Statement::bind(int at, std::int64_t value) {
  return check(statement_.get(), sqlite3_bind_int64(statement_.get(), at, value));
}

Result<> Statement::bind(int at, const std::optional<std::string>& value) {
  return value ? bind(at, std::string_view(*value))
               : check(statement_.get(), sqlite3_bind_null(statement_.get(), at));
}

void Connection::Close::operator()(sqlite3* database) const {
  // With statements still alive, close_v2 puts off the closing until the last one is finalized.
  sqlite3_close_v2(database);
}

Result<Connection> Connection::open(const char* path, int flags) {
  sqlite3* database = nullptr;
  const int status = sqlite3_open_v2(path, &database, flags | SQLITE_OPEN_NOMUTEX, nullptr);
  Connection connection;
  // SQLite may hand out a handle even when opening fails. It is owned before the status is
  // checked, so it gets closed on both ways out.
  connection.database_.reset(database);
  if (status != SQLITE_OK) return failure(database);
  sqlite3_busy_timeout(database, 5000);
  return connection;
}

Result<Connection> Connection::open(const std::string& path) {
  return open(path.empty() ? ":memory:" : path.c_str(), SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE);
}

Result<Connection> Connection::openToRead(const std::string& path) {
  auto usual = open(path.c_str(), SQLITE_OPEN_READONLY);
  // Opening alone doesn't read the file, so a small query shows whether it can be read. If not,
  // immutable=1 makes SQLite read it without locks and without its write-ahead log.
  if (usual && usual->run("SELECT 1 FROM sqlite_master")) return usual;
  std::string uri = "file:";
  // These three have a meaning in a URI: "a#1.db" becomes "a%231.db".
  for (const char c : path) uri += c == '%' ? "%25" : c == '?' ? "%3f" : c == '#' ? "%23" : std::string(1, c);
  return open((uri + "?immutable=1").c_str(), SQLITE_OPEN_READONLY | SQLITE_OPEN_URI);
}

Result<Statement> Connection::prepare(Text sql) {
  sqlite3_stmt* prepared = nullptr;
  const int status = sqlite3_prepare_v2(database_.get(), sql.text, -1, &prepared, nullptr);
  Statement statement;
  statement.statement_.reset(prepared);
  if (status != SQLITE_OK) return failure(database_.get());
  return statement;
}

Result<> Connection::runAll(Text sql) {
  if (sqlite3_exec(database_.get(), sql.text, nullptr, nullptr, nullptr) != SQLITE_OK)
    return failure(database_.get());
  return {};
}

std::int64_t Connection::lastId() const {
  return sqlite3_last_insert_rowid(database_.get());
}

std::int64_t Connection::changedRows() const {
  return sqlite3_changes64(database_.get());
}

void Connection::copyRows(Connection& from, Text select, Text insert) {
  auto source = from.prepare(select);
  auto target = prepare(insert);
  if (!source || !target) return;
  sqlite3_stmt* out = target->statement_.get();
  // An error while reading ends the loop like the last row does; rows copied so far stay.
  while (source->step().value_or(false)) {
    // The INSERT's parameters decide how many columns are taken. Parameters count from 1, columns
    // from 0.
    for (int i = 0; i < sqlite3_bind_parameter_count(out); ++i) {
      sqlite3_bind_value(out, i + 1, sqlite3_column_value(source->statement_.get(), i));
    }
    (void)target->step();
    // A statement must be reset before values can be bound again. A row that could not be inserted
    // is passed over.
    sqlite3_reset(out);
  }
}

Result<Transaction> Transaction::begin(Connection& connection) {
  // At once for writing: a reader that becomes a writer fails when another process was faster.
  TRY(connection.run("BEGIN IMMEDIATE"));
  return Transaction(connection);
}

Transaction::~Transaction() {
  if (connection_) (void)connection_->run("ROLLBACK");
}

Result<> Transaction::commit() {
  TRY(connection_->run("COMMIT"));
  // Cleared only after COMMIT succeeded; otherwise the destructor still rolls back.
  connection_ = nullptr;
  return {};
}

}  // namespace tarv::sqlite
