/*
 * Gives the engine descriptions of Swing, Pose and Poses, in which each field is listed under a
 * name of its own. The descriptions nest like the data: a Poses asset holds poses, and each pose
 * holds its swings. Each one is built in the first call of Class and then returned again by
 * reference.
 */
#include "engine_extras/looks/poses.h"

#include "engine/describe.h"

namespace tessary::engine {

const ClassInfo& Swing::Class() {
    static const ClassInfo info = Describe<Swing>("OrvelEngine.Swing")
                                      .Field<&Swing::part>("part")
                                      .Field<&Swing::shift>("shift")
                                      .Field<&Swing::turn>("turn")
                                      .Field<&Swing::perSecond>("perSecond");
    return info;
}

const ClassInfo& Pose::Class() {
    static const ClassInfo info = Describe<Pose>("OrvelEngine.Pose")
                                      .Field<&Pose::state>("state")
                                      .Field<&Pose::mode>("mode")
                                      .Field<&Pose::swings>("swings")
                                      .Field<&Pose::flag>("flag");
    return info;
}

const ClassInfo& Poses::Class() {
    static const ClassInfo info = Describe<Poses, Asset>("OrvelEngine.Poses").Field<&Poses::all>("all");
    return info;
}

}  // namespace tessary::engine
