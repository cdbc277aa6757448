#pragma once

#include <stdexcept>

namespace tavro {

// The one error of the system: a sentence for the person or agent who asked, naming the rule and the next step.
// Caught at three edges only: the tool dispatcher, the route frame and the body of a job.
class Error : public std::runtime_error {
  public:
    using std::runtime_error::runtime_error;
};

// What did not finish for a reason that passes, such as a limit, a stop or a table that is being dropped. What was
// asked is not at fault.
class Unfinished : public Error {
  public:
    using Error::Error;
};

}  // namespace tavro
