#!/usr/bin/env python3
"""Writes sample.pdf, and protected.pdf with the password "sesame". Needs qpdf."""
import os
import subprocess

os.chdir(os.path.dirname(os.path.abspath(__file__)))


def stream(data, keys=""):
    return f"<< {keys} /Length {len(data)} >>\nstream\n{data}\nendstream"


def page(content, more=""):
    return f"<< /Type /Page /Parent 2 0 R /Resources 3 0 R /Contents {content} 0 R {more} >>"


objects = [
    "<< /Type /Catalog /Pages 2 0 R /Dests << /third [8 0 R /Fit] >>"
    " /AcroForm << /Fields [14 0 R] /NeedAppearances true /DR 3 0 R /DA (/F1 20 Tf 0 g) >> >>",
    "<< /Type /Pages /Count 4 /Kids [6 0 R 7 0 R 8 0 R 9 0 R] /MediaBox [0 0 300 200] >>",
    # All pages share their resources.
    "<< /Font << /F1 4 0 R >> /XObject << /Im1 5 0 R >> >>",
    "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica /Encoding /WinAnsiEncoding >>",
    stream("SECRETPIXELS", "/Subtype /Image /Width 2 /Height 2 /ColorSpace /DeviceRGB /BitsPerComponent 8"),
    page(10, "/Annots [<< /Subtype /Link /Rect [20 20 60 40] /Border [0 0 0] /Dest /third >>"
             " << /Subtype /Link /Rect [80 20 120 40] /Border [0 0 0] /A << /S /GoTo /D [7 0 R /Fit] >> >>"
             " << /Subtype /Link /Rect [140 20 180 40] /Border [0 0 0]"
             " /A << /S /URI /URI (https://example.org/) >> >>"
             " << /Subtype /FreeText /Rect [200 150 290 190] /Contents (Note) /DA (/F1 11 Tf) >>]"),
    page(11),
    page(12, "/Rotate 90 /CropBox [10 20 290 190]"),
    page(13, "/Annots [14 0 R]"),
    # The second text has its font and its colour from the first.
    stream("1 0 0 rg 220 20 60 40 re f\n0 g BT 0 0 1 rg /F1 20 Tf 20 160 Td (Alpha first) Tj ET\n"
           "BT 20 100 Td (Second block) Tj ET"),
    stream("BT /F1 20 Tf 20 160 Td (Bravo secret) Tj ET q 50 0 0 50 20 20 cm /Im1 Do Q"),
    stream("BT /F1 20 Tf 40 150 Td (Charlie turned) Tj ET 1 0 0 rg 20 30 60 40 re f"),
    stream("BT /F1 20 Tf 20 160 Td (Delta first) Tj ET"),
    "<< /Type /Annot /Subtype /Widget /FT /Tx /T (name) /V (Filled in) /F 4 /Rect [20 40 200 80] /P 9 0 R >>",
    "<< /Title (Sample) >>",
]
text = "%PDF-1.4\n" + "".join(f"{n} 0 obj\n{body}\nendobj\n" for n, body in enumerate(objects, 1))
with open("draft.pdf", "w") as file:
    file.write(text + "trailer << /Root 1 0 R /Info 15 0 R /Size 16 >>\n%%EOF\n")
qpdf = ["qpdf", "--no-warn", "--warning-exit-0", "--static-id", "draft.pdf"]
subprocess.run(qpdf + ["--compress-streams=n", "sample.pdf"], check=True)
subprocess.run(qpdf + ["--encrypt", "sesame", "owner", "256", "--", "protected.pdf"], check=True)
os.remove("draft.pdf")
