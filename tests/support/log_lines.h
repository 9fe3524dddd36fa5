#pragma once

#include <string>
#include <vector>

#include "foundation/log/log.h"

/// Captures the log during its lifetime, one line per record: "Warning text key=value ...".
class LogLines {
public:
    LogLines() {
        tessary::Log::GetLogger("Test");  // the first logger of a process may log warnings about the log's settings
        lines.clear();
    }

    std::vector<std::string> lines;

private:
    tessary::Subscription subscription_ = tessary::Logger::OnLog().Subscribe([this](const auto& record) {
        std::string line = tessary::Format("{0} {1}", record.level, record.text);
        for (const tessary::LogArg& arg : record.args) {
            if (arg.key == tessary::Logger::IDArg) continue;
            line.append(" ").append(arg.key).append("=");
            arg.value.AppendTo(line);
        }
        lines.push_back(line);
    });
};
