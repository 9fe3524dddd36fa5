// A value is sent 20 times a second through delay, jitter and loss, and shown 60 times a second. Each line is a frame:
// "." is where the owner has the value, "o" a sample that has just arrived, "#" what the remote copy shows.
#include <algorithm>
#include <deque>
#include <iostream>

#include "engine/engine.h"
#include "foundation/program.h"
#include "foundation/random.h"
#include "interpolation/binding_interpolator.h"

using namespace tessary;

struct Packet {
    int arrival;    ///< the frame of this program in which it arrives
    int64_t frame;  ///< the network's frame in which it was sent
    float value;
    bool stopped;
};

/// The owner walks, rests, walks on, is teleported, and walks to the end.
float OwnersValue(int frame) {
    const int walked = std::min(frame, 40) + std::clamp(frame - 70, 0, 120);
    return 0.6f * walked - (frame >= 100 ? 40 : 0);
}

void Show() {
    engine::Engine engine;
    InterpolationSettings& settings = InterpolationSettings::CreateDefault(engine);
    settings.maxDistance = 20;
    BindingInterpolator<float> interpolator(settings, 20);

    SystemRandom random(3);
    std::deque<Packet> network;
    float shown = 0;
    bool hasStopped = false;
    for (int frame = 0; frame < 215; ++frame) {
        const int64_t clock = frame + (frame < 145 ? 6000 : 600);
        const float value = OwnersValue(frame);
        const bool isResting = value == OwnersValue(frame - 3);
        if (frame % 3 == 0 && !(isResting && hasStopped) && random.NextDouble() > 0.1) {  // a tenth is lost
            network.push_back({frame + 4 + static_cast<int>(4 * random.NextDouble()), clock, value, isResting});
            hasStopped = isResting;  // the end of a movement is sent once
        }

        std::string line(64, ' ');
        const auto draw = [&](float at, char mark) {
            line[std::clamp(static_cast<int>(std::lround(at)), 0, 63)] = mark;
        };
        draw(value, '.');
        for (; !network.empty() && network.front().arrival <= frame; network.pop_front()) {
            interpolator.AppendSample(network.front().value, network.front().stopped, network.front().frame, clock);
            draw(network.front().value, 'o');
        }
        shown = interpolator.PerformInterpolation(shown, clock / 60.0);
        draw(shown, '#');

        const char* note = frame == 40 ? "rest" : frame == 100 ? "teleport" : frame == 145 ? "clock jumps back" : "";
        std::cout << Format("{0}| {1} ms behind  {2}\n", line, static_cast<int>(1000 * interpolator.Delay()), note);
    }
}

int main() {
    return Program("Plots a value that is interpolated despite delay, jitter and packet loss.").Run([] {
        Show();
        return 0;
    });
}
