#pragma once

#include <stdexcept>

namespace tavro {

// The one error of the system: a sentence for the person or agent who asked, naming the rule and the next step.
// Caught at three edges only: the tool dispatcher, the route frame and the body of a job.
class Error : public std::runtime_error {
  public:
    using std::runtime_error::runtime_error;
};

}  // namespace tavro
