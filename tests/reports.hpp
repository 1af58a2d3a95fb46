// Catches what the core is told while the object lives: "DGEMM" for refused memory, "DGEMM 3" for a wrong argument.
#pragma once

#include <string>
#include <vector>

#include "core/controls.hpp"

namespace orx {

class Reports {
  public:
    Reports() {
        heard().clear();
        orx_core_listen([](const char* routine, int position) {
            heard().push_back(position ? std::string(routine) + " " + std::to_string(position) : routine);
        });
    }
    ~Reports() { orx_core_listen(nullptr); }

    const std::vector<std::string>& all() const { return heard(); }

  private:
    static std::vector<std::string>& heard() {
        static std::vector<std::string> list;
        return list;
    }
};

}  // namespace orx
