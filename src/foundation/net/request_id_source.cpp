/*
 * Joins a random prefix, fixed at construction, to an atomic counter, so concurrent calls draw
 * different numbers.
 */
#include "foundation/net/request_id_source.h"

#include "foundation/random.h"

namespace tessary {

RequestIdSource::RequestIdSource() : idBase_(NewGuid().substr(0, 8)) {}

std::string RequestIdSource::Next() {
    int32_t counter;
    return Next(counter);
}

std::string RequestIdSource::Next(int32_t& counter) {
    // After 2147483647 comes -2147483648; when the count climbs back to 0, the loop draws again.
    do counter = ++counter_;  // wraps through the negative range
    while (counter == 0);
    return Format("{0}:{1}", idBase_, counter);
}

}  // namespace tessary
