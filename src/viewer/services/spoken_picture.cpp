/*
 * Gives a view an accessible object of the kind Graphic, whose name falls back on the file's name
 * and whose description is the text of its visible text layers. Qt calls the installed factory,
 * which returns null for objects that aren't views. Changes of the picture lead to a comparison
 * with the texts told last, and an event goes out only for a text that differs.
 */
#include "viewer/services/spoken_picture.h"

#include <QAccessibleWidget>

#include "foundation/desktop/file_names.h"
#include "io/pixolanio.h"
#include "layers/kinds/text_layer.h"
#include "params/io_params.h"
#include "viewer/pixolanview.h"

namespace pixolan {

namespace {

class TSpokenPicture final : public QAccessibleWidget {
public:
    explicit TSpokenPicture(TPixolanView& view)
        : QAccessibleWidget(&view, QAccessible::Graphic), fView(view) {
        // The subscription also shows whether the view is still usable. It becomes null when the
        // view is being destroyed, after which `text` returns nothing and the destructor doesn't
        // unsubscribe.
        fChanges = view.RegisterBitmapChangeEvent([this](TPXView&, TPXChangeType change) {
            if (change == pxctDestroying)
                fChanges = nullptr;
            else if (change == pxctImageChange || change == pxctGeneral)
                Tell();
        });
    }
    ~TSpokenPicture() override {
        if (fChanges)
            fView.RemoveBitmapChangeEvent(fChanges);
    }

    QString text(QAccessible::Text kind) const override {
        if (!fChanges)
            return {};
        if (kind == QAccessible::Description && fView.LayersCount() > 1)
            return Writing();
        const QString name = QAccessibleWidget::text(kind);
        if (kind != QAccessible::Name || !name.isEmpty())
            return name;
        // While work is queued, `Params` would wait for it, and then name the next picture.
        return fView.IO().HasWorkInLine() ? fName : ExtractFileName(fView.IO().Params().Filename);
    }

private:
    QString Writing() const {
        QStringList texts;
        // Starts at 1, so layer 0 contributes no text.
        for (int i = 1; i < fView.LayersCount(); ++i)
            if (auto* layer = dynamic_cast<TPXTextLayer*>(&fView.GetLayer(i)); layer && layer->Visible())
                texts << layer->ShownText().trimmed();
        return texts.join(u'\n');
    }

    void Tell() {
        // Each text is stored before its event is sent, so a question asked during the event finds
        // the new one. While work is queued, the fallback name is fName itself, which compares
        // equal and causes no event.
        for (const auto& [kind, event, last] :
             {std::tuple(QAccessible::Name, QAccessible::NameChanged, &fName),
              std::tuple(QAccessible::Description, QAccessible::DescriptionChanged, &fWriting)})
            if (const QString now = text(kind); std::exchange(*last, now) != now) {
                QAccessibleEvent changed(&fView, event);
                QAccessible::updateAccessibility(&changed);
            }
    }

    TPixolanView& fView;
    void* fChanges;
    QString fName;
    QString fWriting;
};

QAccessibleInterface* NewSpokenPicture(const QString&, QObject* object) {
    auto* view = dynamic_cast<TPixolanView*>(object);
    return view ? new TSpokenPicture(*view) : nullptr;
}

}

void StartSpeakingOfPictures() {
    QAccessible::installFactory(NewSpokenPicture);
}

void StopSpeakingOfPictures() {
    QAccessible::removeFactory(NewSpokenPicture);
}

}
