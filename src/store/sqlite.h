// SQLite as the desktop uses it. A statement's text is a constant of the program, never put together at run
// time: what comes from outside is bound to it.
#pragma once

#include <expected>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "src/text/outcome.h"

struct sqlite3;
struct sqlite3_stmt;

namespace tarv::sqlite {

struct Failure {
  int code = 0;
  std::string text;

  bool damaged() const;  // the file is no database, or pages of it can't be read
};
template <class T = void>
using Result = std::expected<T, Failure>;

struct Text {
  consteval Text(const char* text) : text(text) {}
  const char* text;
};

// A prepared statement with its values; steps from row to row.
class Statement {
 public:
  Result<bool> step();  // false after the last row
  bool isNull(int column) const;
  std::string text(int column) const;
  std::int64_t integer(int column) const;

 private:
  friend class Connection;
  struct Finalize {
    void operator()(sqlite3_stmt* statement) const;
  };
  Result<> bind(int at, std::string_view value);
  Result<> bind(int at, const std::string& value) { return bind(at, std::string_view(value)); }
  Result<> bind(int at, std::int64_t value);
  Result<> bind(int at, const std::optional<std::string>& value);

  std::unique_ptr<sqlite3_stmt, Finalize> statement_;
};

// One at a time may use it.
class Connection {
 public:
  // An empty path opens a database in memory.
  static Result<Connection> open(const std::string& path);
  // Also a file that can't be written; its latest changes may then be missing.
  static Result<Connection> openToRead(const std::string& path);

  template <class... Values>
  Result<Statement> query(Text sql, const Values&... values) {
    Statement statement = TRY(prepare(sql));
    int at = 0;
    Result<> bound;
    (void)((bound = statement.bind(++at, values)) && ...);
    if (!bound) return std::unexpected(bound.error());
    return statement;
  }
  template <class... Values>
  Result<> run(Text sql, const Values&... values) {
    Statement statement = TRY(query(sql, values...));
    TRY(statement.step());
    return {};
  }
  Result<> runAll(Text sql);  // several statements

  std::int64_t lastId() const;
  std::int64_t changedRows() const;  // by the last statement

  // Copies the rows of another file that can be read, column by column.
  void copyRows(Connection& from, Text select, Text insert);

 private:
  struct Close {
    void operator()(sqlite3* database) const;
  };
  static Result<Connection> open(const char* path, int flags);
  Result<Statement> prepare(Text sql);

  std::unique_ptr<sqlite3, Close> database_;
};

// Undone at the end of the scope unless it was committed.
class Transaction {
 public:
  static Result<Transaction> begin(Connection& connection);
  Transaction(Transaction&& other) noexcept : connection_(std::exchange(other.connection_, nullptr)) {}
  ~Transaction();
  Result<> commit();

 private:
  explicit Transaction(Connection& connection) : connection_(&connection) {}
  Connection* connection_;
};

}  // namespace tarv::sqlite
