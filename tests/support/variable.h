#pragma once

#include <cstdlib>
#include <optional>
#include <string>

#include "base/env.h"

namespace tavro::test {

// Sets a variable of this process's environment for as long as it lives.
class Variable {
  public:
    Variable(const char* name, const std::string& value) : name_(name), before_(env(name)) {
        ::setenv(name, value.c_str(), 1);
    }
    ~Variable() { before_ ? ::setenv(name_, before_->c_str(), 1) : ::unsetenv(name_); }
    Variable(const Variable&) = delete;
    Variable& operator=(const Variable&) = delete;

  private:
    const char* name_;
    std::optional<std::string> before_;
};

}  // namespace tavro::test
