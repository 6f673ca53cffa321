// The timing lines that a piece of work prints.
//
//   const TimingLog log([&] { stitch(frame); });
//   EXPECT_EQ(log.linesOf("get_seam_horizontal"), "2600 2606 2756 2802 2835");
#pragma once

#include <gtest/gtest.h>

#include <cstdio>
#include <map>
#include <sstream>
#include <string>
#include <utility>
#include <vector>

#include "core/step_timer.h"

namespace KAV_ENGINE {

class TimingLog {
  public:
    template <class Work>
    explicit TimingLog(const Work& work) {
        const bool wasQuiet = std::exchange(StepTimer::isQuiet, false);
        testing::internal::CaptureStderr();
        work();
        std::istringstream text(testing::internal::GetCapturedStderr());
        StepTimer::isQuiet = wasQuiet;
        for (std::string line; std::getline(text, line);) {
            char operation[80], tag[8] = "-", number[8];
            const bool isTimingLine =
                sscanf(line.c_str(), "%*s : %79[^: ]:(%7[^)])%7s", operation, tag, number) == 3 ||
                sscanf(line.c_str(), "%*s : %79[^: ] : %7s", operation, number) == 2;
            EXPECT_TRUE(isTimingLine) << line;
            if (isTimingLine) steps_[operation].push_back({number, tag});
        }
    }

    // In their order, with spaces between them. "-" stands for a line without a tag.
    std::string linesOf(const std::string& operation) const { return join(operation, &Step::line); }
    std::string tagsOf(const std::string& operation) const { return join(operation, &Step::tag); }
    int32_t countOf(const std::string& operation) const {
        return static_cast<int32_t>(stepsOf(operation).size());
    }

  private:
    struct Step {
        std::string line, tag;
    };

    std::vector<Step> stepsOf(const std::string& operation) const {
        return steps_.contains(operation) ? steps_.at(operation) : std::vector<Step>();
    }
    std::string join(const std::string& operation, std::string Step::*field) const {
        std::string all;
        for (const Step& step : stepsOf(operation)) all.append(all.empty() ? "" : " ").append(step.*field);
        return all;
    }

    std::map<std::string, std::vector<Step>> steps_;
};

}  // namespace KAV_ENGINE
