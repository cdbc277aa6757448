#include "catalog/meaning_index.h"

namespace tavro {

void delete_table_passages(db::Connection& writer, std::string_view table) {
    writer.run("DELETE FROM _tavro_vectors WHERE id IN (SELECT id FROM _tavro_passages WHERE tbl=?)", table);
    writer.run("DELETE FROM _tavro_passages WHERE tbl=?", table);
}

void forget_meaning_definition(db::Connection& writer, std::string_view table) {
    delete_table_passages(writer, table);
    writer.run("DELETE FROM _tavro_meaning_dirty WHERE tbl=?", table);
    writer.run("DELETE FROM _tavro_meaning_left_out WHERE tbl=?", table);
    writer.run("DELETE FROM _tavro_meaning WHERE tbl=?", table);
}

}  // namespace tavro
